/*
 * Connects the menus of the skill tree with the skills store and the dialogs of the page. The menu
 * builders read the store when they are called and return items whose commands run the actions
 * here. Deleting asks first, then changes the store, tells the page through onSkillsDeleted and
 * shows the outcome. Creating, importing from GitHub and editing folders are left to the callbacks
 * in the options. Store methods answer with a Result, which is unwrapped into a notification, so a
 * failed store call does not throw.
 */
import type { SkillFolderRow } from '#ui/data/schema/schema.ts'
import type { MenuItem } from '#ui/kit/menus/menuItem.ts'
import type { SkillDraft } from './useSkillEditor.ts'
import { readSkillInstructions } from '#shared/skills/skillMd.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatSentences } from '#ui/core/i18n/languageFormats.ts'
import { folderName } from '#ui/core/texts/folderName.ts'
import { makeUniqueName } from '#ui/data/tools/uniqueName.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { useConfirmDialogs } from '#ui/kit/overlays/useConfirmDialogs.ts'
import { usePromptStudioNotifications } from '../../notifications.ts'
import { askSkills } from '../store/askSkills.ts'
import { useSkillsStore } from '../store/skillsStore.ts'
import { fetchSkillTemplatesRegistry } from '../templates/skillTemplates.ts'
import { toSkillName } from './skillForm.ts'

interface SkillActionsOptions {
  openNewSkill: (options: { folderId?: string, start?: Partial<SkillDraft> }) => unknown
  openTemplates: () => unknown
  openImport: (folderId?: string) => unknown
  /** Without a folder, makes a new one. */
  editFolder: (folder?: SkillFolderRow) => unknown
  /** The page may show one of these skills. After a failure, some of them may still exist. */
  onSkillsDeleted: (skillIds: string[]) => unknown
}

/** What the user can do with skills and folders in the tree. */
export function useSkillActions({ openNewSkill, openTemplates, openImport, editFolder, onSkillsDeleted }: SkillActionsOptions) {
  const store = useSkillsStore()
  const workspaces = useWorkspacesStore()
  const { showError, showSuccess, showInfo } = usePromptStudioNotifications()
  const { confirmDelete } = useConfirmDialogs()

  // Compares with the id in the store at the time of the call, so the answer differs before and
  // after a deletion.
  const skillIdsIn = (id: string): string[] => store.skills.filter(({ folderId }) => folderId === id).map(({ skillId }) => skillId)

  /** All workspaces share one folder of skills. */
  const toldWhere = (question: string) => formatSentences([question, workspaces.workspaces.length > 1 && t('skills.deletedEverywhere')])

  async function deleteSkills(skillIds: string[], isBulk = false): Promise<void> {
    // A single skill is asked about by name, or by its id if the store does not know it. In bulk
    // the number is told instead.
    const question = isBulk
      ? t('skills.deleteManyMessage', {}, skillIds.length)
      : t('skills.deleteSkillMessage', { name: store.findSkill(skillIds[0])?.meta.name ?? skillIds[0] })
    await confirmDelete({
      header: t(isBulk ? 'skills.deleteItems' : 'skills.deleteSkillHeader'),
      message: toldWhere(question),
      names: skillIds.map(id => store.findSkill(id)?.meta.name),
      async onConfirm() {
        const deleted = await store.deleteSkills(skillIds)
        // The page is told even after a failure, with an empty list, since it is not known here
        // which skills are gone.
        onSkillsDeleted(deleted.isOk ? skillIds : [])
        deleted.unwrap(count => showSuccess(t('skills.deleted', {}, count)), ({ message }) => showError(message))
      },
    })
  }

  async function deleteFolder(folder: SkillFolderRow): Promise<void> {
    await confirmDelete({
      header: t('skills.deleteFolderHeader'),
      message: toldWhere(t('skills.deleteFolderMessage', { name: folderName(folder) })),
      async onConfirm() {
        // Read before the deletion, which takes the skills out of the store together with their
        // folder. Afterwards the list would be empty and the page would not learn what it has
        // lost.
        const held = skillIdsIn(folder.id)
        const deleted = await store.deleteFolder(folder.id)
        onSkillsDeleted(deleted.isOk ? held : [])
        deleted.unwrap(() => showSuccess(t('skills.folderDeleted')), ({ message }) => showError(message))
      },
    })
  }

  async function moveSkills(skillIds: string[], folderId: string): Promise<void> {
    // One after another. A skill that cannot be moved is reported, and the loop goes on with the
    // next.
    for (const skillId of skillIds)
      (await store.fileSkill(skillId, { folderId })).unwrap(undefined, ({ message }) => showError(message))
  }

  /** The copy is a new skill that the user has yet to save. */
  async function clone(skillId: string): Promise<void> {
    const skill = store.findSkill(skillId)
    const content = await askSkills('skills:readContent', { skillId }).catch(({ message }) => showError(message))
    // An empty file ends here as well, so no draft is opened without content.
    if (!skill || !content)
      return
    // An id that came from elsewhere may break the naming rules: "My_Skill" becomes
    // "my-skill-copy". Ids already in the store are avoided.
    const name = makeUniqueName(`${toSkillName(skillId)}-copy`, store.skills.map(other => other.skillId), '-')
    openNewSkill({
      folderId: skill.folderId,
      start: { skillId: name, description: skill.meta.description, instructions: readSkillInstructions(content), tags: [...skill.tags], copyOf: skillId },
    })
  }

  /** Adds the templates that are missing. They stay disabled until the user has filled them in. */
  async function importDefaultTemplates(): Promise<void> {
    // Compared by id, so running this twice does not create a template a second time, and a
    // template the user has changed is left alone.
    const templates = (await fetchSkillTemplatesRegistry()).filter(({ draft }) => !store.findSkill(draft.skillId))
    let count = 0
    for (const { draft: { skillId, description, instructions }, tags = [] } of templates) {
      const created = await store.createSkill({ name: skillId, description, instructions, isEnabled: false })
      // Stops at the first failure. Templates created before it stay, and the next run skips them
      // and goes on with the rest.
      if (created.isErr)
        return showError(created.error.message)
      // Tags are not part of createSkill, so they are filed once the skill exists.
      await store.fileSkill(skillId, { tags })
      count++
    }
    showInfo(count ? t('skills.templatesImported', {}, count) : t('skills.templatesKnown'))
  }

  async function refresh(): Promise<void> {
    (await store.loadSkills()).unwrap(undefined, ({ message }) => showError(message))
  }

  async function toggle(skillId: string): Promise<void> {
    // The state is read at the click, not when the menu was built. An id the store does not know
    // counts as disabled and is asked to be enabled.
    (await store.toggleSkillEnabled(skillId, !store.findSkill(skillId)?.isEnabled)).unwrap(undefined, ({ message }) => showError(message))
  }

  const item = (key: string, icon: string, command: () => unknown, more: Partial<MenuItem> = {}): MenuItem => ({
    label: t(`skills.${key}`),
    icon,
    // Drops the promise, so the menu gets undefined back from asynchronous actions, too.
    command: () => void command(),
    ...more,
  })
  const newSkill = (folderId?: string): MenuItem => item('newSkill', 'tabler:plus', () => openNewSkill({ folderId }))

  return {
    deleteSkills,
    moveSkills,
    toggle,
    refresh,
    newSkill,
    // The label follows the state at the time of the call, so the menu has to be built anew after
    // a toggle.
    skillMenu: (skillId: string): MenuItem[] => [
      store.findSkill(skillId)?.isEnabled
        ? item('disable', 'tabler:toggle-left', () => toggle(skillId))
        : item('enable', 'tabler:toggle-right', () => toggle(skillId)),
      item('clone', 'tabler:copy', () => clone(skillId)),
      { separator: true },
      item('delete', 'tabler:trash', () => deleteSkills([skillId]), { color: 'error' }),
    ],
    folderMenu(folderId: string): MenuItem[] {
      // The id must belong to a folder in the store, as editing and deleting use the row without a
      // check.
      const folder = store.folders.find(({ id }) => id === folderId)!
      // Fixed while the menu is open: "deleteItems" deletes these skills and is disabled without
      // any, whereas deleteFolder reads the skills again after the user has confirmed.
      const held = skillIdsIn(folderId)
      return [
        newSkill(folderId),
        item('importGitHub', 'tabler:brand-github', () => openImport(folderId)),
        item('newFolder', 'tabler:folder-plus', () => editFolder()),
        item('editFolder', 'tabler:pencil', () => editFolder(folder)),
        { separator: true },
        item('deleteItems', 'tabler:trash', () => deleteSkills(held, true), { color: 'error', disabled: held.length === 0 }),
        { separator: true },
        item('deleteFolder', 'tabler:trash-x', () => deleteFolder(folder), { color: 'error' }),
      ]
    },
    libraryMenu: (): MenuItem[] => [
      item('newFolder', 'tabler:folder-plus', () => editFolder()),
      { separator: true },
      item('fromTemplate', 'tabler:template', openTemplates),
      item('importTemplates', 'tabler:download', importDefaultTemplates),
      item('importGitHub', 'tabler:brand-github', () => openImport()),
      item('refresh', 'tabler:refresh', refresh),
    ],
  }
}

export type SkillActions = ReturnType<typeof useSkillActions>
