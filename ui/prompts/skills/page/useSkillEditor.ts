import { computed, reactive, ref, watch } from 'vue'
import { z } from 'zod'
import { parseSkillFrontmatter, readSkillInstructions } from '#shared/skills/skillMd.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { tryParseJson } from '#ui/core/json.ts'
import { useDraft } from '#ui/core/typing/drafts.ts'
import { useConfirmDialogs } from '#ui/kit/overlays/useConfirmDialogs.ts'
import { usePromptStudioNotifications } from '../../notifications.ts'
import { askSkills } from '../store/askSkills.ts'
import { useSkillsStore } from '../store/skillsStore.ts'
import { checkSkillDescription, checkSkillName } from './skillForm.ts'

export interface SkillDraft {
  skillId: string
  description: string
  instructions: string
  tags: string[]
  /** The skill whose other files are copied, too. */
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

/** The file does not keep blanks on otherwise empty lines. */
const readBack = (text: string) => text.trim().replaceAll(/^[^\S\n]+$/gm, '')
const isSame = (text: string, other: string) => readBack(text) === readBack(other)

const skillText = z.object({ description: z.string(), instructions: z.string() })
/** `before`: the text that the draft changes. The file may have changed since. */
const keptDraft = skillText.extend({
  skillId: z.string(),
  tags: z.string().array(),
  copyOf: z.string().optional(),
  before: skillText.optional(),
  isContested: z.boolean().optional(),
})
/** A skill may have any name, also "new". */
const unsavedTextOf = (skillId?: string) => useDraft(() => skillId === undefined ? 'new-skill' : `skill:${skillId}`)

/** A skill while it is edited. What is typed and not saved outlives a reload. */
export function useSkillEditor({ skillId, start, folderId }: SkillEditorOptions) {
  const store = useSkillsStore()
  const notify = usePromptStudioNotifications()
  const { confirmAction } = useConfirmDialogs()

  const draft = reactive<SkillDraft>({ skillId: skillId ?? '', description: '', instructions: '', tags: [], copyOf: undefined })
  const stored = ref(copyOf(draft))
  const files = ref<string[]>([])
  const isLoaded = ref(false)
  const isSaving = ref(false)
  const skill = computed(() => store.findSkill(skillId))
  /** A skill whose text could not be read must not be overwritten. */
  const isReadable = ref(true)
  const isGone = computed(() => isLoaded.value && skillId !== undefined && !(skill.value && isReadable.value))
  const isDirty = computed(() => !isGone.value && JSON.stringify(draft) !== JSON.stringify(stored.value))
  const nameFault = computed(() =>
    skillId || !draft.skillId.trim() ? undefined : checkSkillName(draft.skillId.trim(), store.skills.map(other => other.skillId)),
  )
  const descriptionFault = computed(() => checkSkillDescription(draft.description))
  const canSave = computed(() => isDirty.value && !nameFault.value && !descriptionFault.value && Boolean(draft.skillId.trim() && draft.description.trim()))

  /** Another program has changed the same text in the file. */
  const isContested = ref(false)

  const unsaved = unsavedTextOf(skillId)
  watch(
    () => isDirty.value ? JSON.stringify({ ...draft, before: stored.value, isContested: isContested.value }) : undefined,
    text => isLoaded.value && (unsaved.value = text),
  )

  /** Takes over changes of the file, but never over what the user has typed. */
  function follow(content: string | undefined): void {
    const now = parseSkillFrontmatter(content ?? '')
    // Saving replaces a half-written file.
    if (!now)
      return
    const current = { description: now.description, instructions: readSkillInstructions(content!) }
    for (const key of ['description', 'instructions'] as const) {
      const [before, text] = [stored.value[key], current[key].trim()]
      if (isSame(text, before))
        continue
      if (isSame(draft[key], before))
        draft[key] = text
      isContested.value ||= !isSame(draft[key], text)
      stored.value[key] = text
    }
  }

  const readContent = (): Promise<string | undefined> => askSkills('skills:readContent', { skillId: skillId! }).catch(() => undefined)

  async function load(): Promise<void> {
    if (!store.isLoaded)
      await store.loadSkills()
    const [content, paths] = skill.value
      ? await Promise.all([readContent(), askSkills('skills:readFiles', { skillId: skillId! }).catch(() => ['SKILL.md'])])
      : [undefined, []]
    if (skill.value) {
      isReadable.value = content !== undefined
      Object.assign(draft, {
        description: parseSkillFrontmatter(content ?? '')?.description ?? skill.value.meta.description,
        instructions: readSkillInstructions(content ?? ''),
        tags: [...skill.value.tags],
      })
      stored.value = copyOf(draft)
      files.value = paths
    }
    isLoaded.value = true
    const { before, isContested: wasContested = false, ...kept } = keptDraft.partial().safeParse(tryParseJson(unsaved.value)).data ?? {}
    Object.assign(draft, start ?? kept)
    Object.assign(stored.value, before)
    isContested.value = wasContested
    follow(content)
  }

  function drop(): void {
    Object.assign(draft, copyOf(stored.value))
    isContested.value = false
  }

  /** Answers whether the user's text may take the place of the file's. */
  async function mayWrite(): Promise<boolean> {
    follow(await readContent())
    if (isContested.value) {
      await confirmAction({
        header: t('skills.changedElsewhere'),
        message: t('skills.changedElsewhereMessage'),
        acceptLabel: t('save'),
        isAlwaysAsked: true,
        onConfirm: () => (isContested.value = false),
      })
    }
    return !isContested.value
  }

  /** Answers the skill's name once it is stored. The user may type on meanwhile. */
  async function save(): Promise<string | undefined> {
    if (!canSave.value || isSaving.value)
      return undefined
    isSaving.value = true
    if (skillId && !await mayWrite()) {
      isSaving.value = false
      return undefined
    }
    const written = copyOf(draft)
    const [name, description, instructions] = [written.skillId.trim(), written.description.trim(), written.instructions.trim()]
    const saved = skillId
      ? await store.updateSkill(skillId, { description, instructions })
      : await store.createSkill({ name, description, instructions, folderId, copyOf: written.copyOf })
    if (saved.isOk) {
      const filed = await store.fileSkill(skillId ?? name, { tags: written.tags })
      // Tags that could not be stored still count as changed.
      stored.value = { ...written, tags: filed.isOk ? written.tags : stored.value.tags }
      filed.unwrap(() => notify.showSuccess(t(skillId ? 'skills.updated' : 'skills.created')), ({ message }) => notify.showError(message))
      // The new skill's own page goes on with what was typed while saving.
      if (!skillId && isDirty.value) {
        unsavedTextOf(name).value = JSON.stringify({ ...draft, skillId: name, copyOf: undefined })
        drop()
      }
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
    drop,
  }
}
