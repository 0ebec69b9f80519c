/*
 * Describes the coding agents to the rest of the program as one `Room` value: a kind of
 * conversation, a settings page with its search entries, and hooks for deletions, arriving data
 * and requests. Pages and agent code are named through `import()` inside functions, so loading
 * this module does not yet load them. `workspaceRemains` is settled once, as the module loads,
 * while the start-up hook for conversations looks at `isRunningAsApp` when it is called.
 */
import type { Room, SettingsSearchEntry } from '#ui/core/room.ts'
import { CONVERSATION_TEXT_TYPE_AGENT_MODE } from '#ui/core/conversations/conversationTypes.ts'
import { onDeleted } from '#ui/core/deletions.ts'
import { isRunningAsApp } from '#ui/core/desktop.ts'
import { crowdedSplitIds } from './git/diffPanel.ts'

/**
 * Builds both text keys from `name`: 'vimMode' gives `settings.agentMode.vimMode.title` and
 * `settings.agentMode.vimMode.subtitle`, so a renamed entry needs its texts renamed too. `words`
 * are passed on as they are, not as text keys.
 */
function entry(id: string, name: string, words: string[] = []): SettingsSearchEntry {
  return { id, title: `settings.agentMode.${name}.title`, description: `settings.agentMode.${name}.subtitle`, words: () => words }
}

/** Coding agents that work in the user's folders. */
export const agent: Room = {
  name: 'agent',
  conversationKinds: [{
    id: 'agent',
    storedType: CONVERSATION_TEXT_TYPE_AGENT_MODE,
    flag: 'isAgentMode',
    mnemonic: 'cd',
    handoffKind: 'agentMode',
    order: 60,
    icon: 'IconAgentMode',
    label: 'agentMode.newAgentSession',
    newTitle: 'agentMode.newAgentSession',
    isDesktopOnly: true,
    isSyncOff: true,
    // A function, so that the set is looked at anew on each call: a single crowded split is enough
    // to refuse another one.
    mayAddSplit: () => crowdedSplitIds.size === 0,
    body: () => import('./page/AgentModeChatSplit.vue'),
    bar: () => import('./page/AgentModeSplitActions.vue'),
  }],
  settings: [{
    key: 'agent-mode',
    order: 16,
    label: 'agentMode.title',
    subtitle: 'settings.agentMode.subtitle',
    icon: 'IconAgentMode',
    group: 'providersAndEngines',
    isDesktopOnly: true,
    body: () => import('./settings/AgentModeSettings.vue'),
    searchEntries: [
      entry('preferred-editor', 'preferredEditor'),
      entry('vim-mode', 'vimMode'),
      entry('turn-diff-summary', 'turnDiffSummary'),
      entry('persist-tool-calls', 'persistToolCalls'),
      entry('adapters', 'adapters', ['Claude Code', 'Codex', 'npx']),
      entry('local-providers', 'localProviders', ['Ollama', 'LLaMA.cpp', 'LM Studio']),
      entry('worktrees', 'worktrees', ['Git']),
    ],
  }],
  startUp: {
    'what agents keep of a workspace': () => onDeleted('workspace', ids => import('./agents/lastChoices.ts').then(m => m.forgetWorkspaces(ids))),
    'what agents have written in conversations': () =>
      isRunningAsApp && onDeleted('conversation', ids => import('./agents/conversationFiles.ts').then(m => m.tellKeptFiles(ids))),
  },
  restsOnArrival: [db => import('./agents/conversationFiles.ts').then(m => m.distrustArrivedFiles(db))],
  workspaceRemains: isRunningAsApp ? [workspace => import('./agents/conversationFiles.ts').then(m => m.noteAgentWork(workspace))] : [],
  answers: {
    // Returns the promise, so the caller can wait until the module has loaded and `endSession` has
    // finished.
    endAgentSession: sessionId => import('./agents/requestAgents.ts').then(m => m.endSession(sessionId)),
  },
}
