/*
 * Brings commands from several sources into the one shape that the palette ranks.
 * usePaletteCommands splits them into parts, each a computed of its own, so that a new workspace
 * name, for instance, does not rebuild the settings. What can never run here, such as a page
 * without a route, is left out while building; what depends on the moment is left to isVisible,
 * which rankCommands asks each time. The cached parts also keep the command objects the same
 * between rankings, and rankCommands stores normalised texts by object.
 */
import type { RouteLocationRaw } from 'vue-router'
import type { CommandPaletteCommand, RoomCommand } from '#ui/core/page/commands.ts'
import { computed } from 'vue'
import { useRouter } from 'vue-router'
import { isRunningAsApp } from '#ui/core/desktop.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { hasPage } from '#ui/core/page/routes.ts'
import { useUiFlags } from '#ui/core/page/uiFlags.ts'
import { Result } from '#ui/core/result.ts'
import { additions } from '#ui/core/room.ts'
import { findTreeNode } from '#ui/core/treeNodes.ts'
import { useConversationTextProjectsStore } from '#ui/data/projects/conversationTextProjectsStore.ts'
import { ensureProject } from '#ui/data/projects/projectRows.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { settingsSearchItems } from '../settings/settingsSections.ts'
import { findProjectForNewConversation } from '../sidebar/findProjectForNewConversation.ts'
import { useNewItemMenu } from '../sidebar/useNewItemMenu.ts'
import { useWorkspaceSwitch } from '../sidebar/useWorkspaceSwitch.ts'
import { appearanceCommands, textsOfCommand } from './appearanceCommands.ts'
import { isPageFree } from './commandContext.ts'

/** The names of the texts for each kind of conversation. */
const KIND_TEXTS: Record<string, string> = {
  conversation: 'newConversation',
  forge: 'createForgeCanvas',
  persona: 'createPersonaConversation',
  crew: 'createCrewConversation',
  agent: 'createAgentSession',
  media: 'createMediaSession',
}

const USER_PERSONAS_PAGE = '/persona-studio/users'

/** Commands that people also look for by other words, and the names of the texts with these words. */
const OTHER_WORDS: Record<string, string> = {
  'newSplit': 'newSplit',
  'enterVaporMode': 'enterVaporMode',
  'openContextStudio': 'openContextStudio',
  'openKnowledgeStack': 'openKnowledgeStack',
  'openInsights': 'openInsights',
  'userPersonas': 'userPersonas',
  'editProject': 'editProject',
  'settings-item.appearance.font-size': 'fontSize',
  'settings-item.rtd-providers.rtd-providers': 'webSearch',
}

/**
 * Finds the words by the id without its prefix: command-palette.settings-item.appearance.font-size
 * leads to the name fontSize. Returns a copy and leaves the command as it was. rankCommands turns
 * to these words only when the command's own texts do not fit, and then lists it in the section
 * "more". A changed id must be changed in the table too, or the words are silently lost.
 */
function withOtherWords(command: CommandPaletteCommand): CommandPaletteCommand {
  const name = OTHER_WORDS[command.id.replace('command-palette.', '')]
  return name ? { ...command, otherWords: t(`commandPalette.otherWords.${name}`).split(', ') } : command
}

/** All that the palette offers besides what a search finds: the rooms' commands, new conversations, settings, looks and workspaces. */
export function usePaletteCommands() {
  // useRouter relies on injection, so it is called here, while the store is set up, and not in an
  // action that runs later.
  const router = useRouter()
  const flags = useUiFlags()
  const workspaces = useWorkspacesStore()
  const projects = useConversationTextProjectsStore()
  const { switchToWorkspace } = useWorkspaceSwitch()
  const { kinds, startConversation } = useNewItemMenu()

  // Closes the surfaces over the page before the route changes, since they would hide the new
  // page. Returns the router's promise, so executeCommand waits for the navigation.
  const openPage = (to: RouteLocationRaw) => {
    flags.closeCommandPaletteNavigableSurfaces()
    return router.push(to)
  }

  // Gives a list of one command or none, for flatMap. The fields not named here, such as icon,
  // keywords and shortcutId, pass through unchanged.
  function ofRoom({ name, section = 'navigation', to, execute, choices, isDesktopOnly, ...command }: RoomCommand): CommandPaletteCommand[] {
    const path = typeof to === 'string' ? to : to?.path
    // Without choices this stays undefined and the command runs directly. With an empty list the
    // command is dropped below, as it would lead nowhere. The room's ids need to be unique only
    // among its own choices: choice a of command x becomes command-palette.x.a.
    const children = choices?.().map((choice): CommandPaletteCommand => ({
      ...choice,
      id: `command-palette.${name}.${choice.id}`,
      description: '',
      icon: command.icon,
      section,
      keywords: [],
    }))
    if ((isDesktopOnly && !isRunningAsApp) || (path && !hasPage(router, path)) || children?.length === 0)
      return []
    const text = textsOfCommand(name)
    return [{
      ...command,
      // Must stand after the spread, as it replaces the room's own test and asks it in turn. A
      // command that opens a page also needs a free page. Comparing with false lets a command
      // without a test count as visible.
      isVisible: context => (!to || isPageFree(context)) && command.isVisible?.(context) !== false,
      id: `command-palette.${name}`,
      label: t(`${text}.label`),
      description: t(`${text}.description`),
      section,
      children,
      execute: execute ?? (() => openPage(to!)),
    }]
  }

  // A kind missing from KIND_TEXTS uses its own id for both command and texts. The kind
  // "conversation" becomes command-palette.newConversation and is the only one with a shortcut.
  const newConversations = () => kinds.map(({ id, icon, label }): CommandPaletteCommand => ({
    id: `command-palette.${KIND_TEXTS[id] ?? id}`,
    label: t(label),
    description: t(`${textsOfCommand(KIND_TEXTS[id] ?? id)}.description`),
    icon,
    section: 'create',
    keywords: t(`${textsOfCommand(KIND_TEXTS[id] ?? id)}.keywords`).split(', '),
    shortcutId: id === 'conversation' ? 'general.new-conversation' : undefined,
    isVisible: isPageFree,
    execute() {
      flags.closeCommandPaletteNavigableSurfaces()
      return startConversation(id)
    },
  }))

  // The id is the part of the address after "#", so one that ends in #appearance.font-size gives
  // settings-item.appearance.font-size, the key that OTHER_WORDS expects. Without "#" the whole
  // address serves. An item named like its section shows the title of the settings instead, which
  // avoids saying the same word twice, and an empty description leaves no stray dot.
  const settingsItems = () => settingsSearchItems().map(({ label, description, section, words, icon, to }): CommandPaletteCommand => ({
    id: `command-palette.settings-item.${to.split('#')[1] ?? to}`,
    label,
    description: [section === label ? t('settings.title') : section, description].filter(Boolean).join(' · '),
    icon,
    section: 'settings',
    // Costs are shown by Insights, without leaving the chat.
    keywords: words && !to.endsWith('#usage.usage') ? [words] : [],
    requiresQuery: true,
    isVisible: isPageFree,
    execute: () => openPage(to),
  }))

  function workspaceSwitch(): CommandPaletteCommand[] {
    // With three workspaces, one of them active, this gives one command with two choices. With
    // only the active one the command is left out.
    const others = workspaces.workspaces.filter(({ id }) => id !== workspaces.activeWorkspace?.id)
    const text = 'commandPalette.commands.switchWorkspace'
    const shared = { section: 'navigation' as const, keywords: ['workspace', 'switch', 'change'] }
    return others.length === 0
      ? []
      : [{
          ...shared,
          id: 'command-palette.switch-workspace',
          label: t(`${text}.label`),
          description: t(`${text}.description`),
          icon: 'tabler:folders',
          children: others.map(workspace => ({
            ...shared,
            id: `command-palette.switch-workspace.${workspace.id}`,
            label: workspace.name,
            description: t('commandPalette.commands.switchWorkspaceTo.description', { name: workspace.name }),
            icon: 'tabler:folder',
            execute: () => switchToWorkspace(workspace),
          })),
        }]
  }

  async function editProjectOfNewConversations(): Promise<void> {
    flags.closeCommandPaletteNavigableSurfaces()
    const id = await findProjectForNewConversation()
    // A function and not a value, because the tree is looked at again after it has been loaded
    // anew.
    const findProject = () => findTreeNode(id, projects.treeData, 'project')
    // "Misc" is made with the first conversation.
    if (!findProject()) {
      // The order matters: the project must exist before the tree is loaded, and the tree must be
      // loaded before the editor looks for its data. If the project cannot be made, orThrow ends
      // the action here and no editor opens.
      await Result.orThrow(ensureProject(id))
      await projects.forceLoadProjects()
    }
    flags.openShellProjectEditor({ originPath: router.currentRoute.value.fullPath, editProjectInFlight: findProject()?.data })
  }

  /** Lead to what all conversations should know. Few people look for these texts where they are kept. */
  function standingInstructions(): CommandPaletteCommand[] {
    // The store holds back the section "more" while a search is running, and requiresQuery keeps
    // these commands out of the list before anything is typed.
    const shared = { section: 'more' as const, keywords: [], requiresQuery: true, isVisible: isPageFree }
    const userPersonas: CommandPaletteCommand = {
      ...shared,
      id: 'command-palette.userPersonas',
      label: t('userPersonas.title', {}, 2),
      description: t('userPersonas.emptyHint'),
      icon: 'tabler:user-circle',
      execute: () => openPage(USER_PERSONAS_PAGE),
    }
    const editProject: CommandPaletteCommand = {
      ...shared,
      id: 'command-palette.editProject',
      label: t('project.projectForm.editProject'),
      description: t('project.projectForm.systemPromptPlaceholder'),
      icon: 'tabler:pencil',
      execute: editProjectOfNewConversations,
    }
    return hasPage(router, USER_PERSONAS_PAGE) ? [userPersonas, editProject] : [editProject]
  }

  const parts = [newConversations, () => additions('commands').flatMap(ofRoom), settingsItems, appearanceCommands, workspaceSwitch, standingInstructions]
    .map(part => computed(() => part().map(withOtherWords)))
  // Prepares the commands in idle moments: their texts take longer to read than the palette may take to open.
  for (const part of parts)
    requestIdleCallback(() => void part.value)
  // A part that no idle moment has prepared yet is computed here at its first reading; the others
  // come from their cache.
  return computed(() => parts.flatMap(part => part.value))
}
