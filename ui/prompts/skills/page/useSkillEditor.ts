import { computed, reactive, ref } from 'vue'
import { readSkillInstructions } from '#shared/skills/skillMd.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { usePromptStudioNotifications } from '../../notifications.ts'
import { askSkills } from '../store/askSkills.ts'
import { useSkillsStore } from '../store/skillsStore.ts'
import { checkSkillDescription, checkSkillName } from './skillForm.ts'

export interface SkillDraft {
  skillId: string
  description: string
  instructions: string
  tags: string[]
  /** The skill whose other files come along. */
  copyOf?: string
}

interface SkillEditorOptions {
  /** Without one a new skill is written. */
  skillId?: string
  /** What a new skill begins with. */
  start?: Partial<SkillDraft>
  /** Where a new skill goes. */
  folderId?: string
}

const copyOf = (draft: SkillDraft): SkillDraft => ({ ...draft, tags: [...draft.tags] })

/** A skill while it is edited. */
export function useSkillEditor({ skillId, start, folderId }: SkillEditorOptions) {
  const store = useSkillsStore()
  const notify = usePromptStudioNotifications()

  const draft = reactive<SkillDraft>({ skillId: skillId ?? '', description: '', instructions: '', tags: [] })
  const stored = ref(copyOf(draft))
  const files = ref<string[]>([])
  const isLoaded = ref(false)
  const isSaving = ref(false)
  const skill = computed(() => store.findSkill(skillId))
  /** Without its text nothing may be saved over it. */
  const isReadable = ref(true)
  const isGone = computed(() => isLoaded.value && skillId !== undefined && !(skill.value && isReadable.value))
  const isDirty = computed(() => !isGone.value && JSON.stringify(draft) !== JSON.stringify(stored.value))
  const nameFault = computed(() => skillId || !draft.skillId.trim() ? undefined : checkSkillName(draft.skillId.trim(), store.skills.map(other => other.skillId)))
  const descriptionFault = computed(() => checkSkillDescription(draft.description))
  const canSave = computed(() => isDirty.value && !nameFault.value && !descriptionFault.value && Boolean(draft.skillId.trim() && draft.description.trim()))

  async function load(): Promise<void> {
    if (!store.isLoaded)
      await store.loadSkills()
    if (skill.value) {
      const [content, paths] = await Promise.all([askSkills('skills:readContent', { skillId: skillId! }).catch(() => undefined), askSkills('skills:readFiles', { skillId: skillId! }).catch(() => ['SKILL.md'])])
      isReadable.value = content !== undefined
      Object.assign(draft, { description: skill.value.meta.description, instructions: readSkillInstructions(content ?? ''), tags: [...skill.value.tags] })
      stored.value = copyOf(draft)
      files.value = paths
    }
    else if (!skillId) {
      Object.assign(draft, start)
    }
    isLoaded.value = true
  }

  /** Answers the skill's name once it is stored. One may go on typing meanwhile. */
  async function save(): Promise<string | undefined> {
    if (!canSave.value || isSaving.value)
      return undefined
    isSaving.value = true
    const written = copyOf(draft)
    const [name, description, instructions] = [written.skillId.trim(), written.description.trim(), written.instructions.trim()]
    const saved = skillId ? await store.updateSkill(skillId, { description, instructions }) : await store.createSkill({ name, description, instructions, folderId, copyOf: written.copyOf })
    if (saved.isOk) {
      (await store.fileSkill(skillId ?? name, { tags: written.tags })).unwrap(undefined, ({ message }) => notify.showError(message))
      stored.value = written
      notify.showSuccess(t(skillId ? 'skills.updated' : 'skills.created'))
    }
    else {
      notify.showError(saved.error.message)
    }
    isSaving.value = false
    return saved.isOk ? name : undefined
  }

  return {
    draft,
    files,
    skill,
    isLoaded,
    isSaving,
    isGone,
    isDirty,
    canSave,
    nameFault,
    descriptionFault,
    load,
    save,
    drop: () => void Object.assign(draft, copyOf(stored.value)),
  }
}

export type SkillEditor = ReturnType<typeof useSkillEditor>
