/*
 * Declares what the knowledge feature adds to the program: commands, pages, start-up work, a step
 * for requests, composer parts, menus and a project field. It holds hardly any logic itself; most
 * entries import their module only when they are called, so reading this declaration does not load
 * them. Outside the desktop app the page, composer, conversation menu and project field are left
 * out as empty lists. The request step and the message context are declared everywhere.
 */
import type { Room } from '#ui/core/room.ts'
import type { ConversationTextMessageKnowledgeStackChunksRow } from '#ui/data/schema/schema.ts'
import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { isRunningAsApp } from '#ui/core/desktop.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { findConversationTextMessageKnowledgeStackChunksById } from '#ui/data/conversations/messageSideRows.ts'

/**
 * Loading and saving the project field both go through here with the same form id, so that they
 * work on the same choices.
 */
const choicesOf = async (formId: string) => (await import('#ui/chat/split/splitChoices.ts')).useSplitChoices(formId)

/** The user's own sources, collected in stacks that chats look things up in. */
export const knowledge: Room = {
  name: 'knowledge',
  commands: [
    {
      name: 'openKnowledgeStack',
      icon: 'tabler:stack-2',
      keywords: ['knowledge', 'rag', 'files'],
      to: '/knowledge-stacks',
      shortcutId: 'navigation.open-knowledge-stack',
      isDesktopOnly: true,
    },
  ],
  pages: isRunningAsApp ? [{ path: '/knowledge-stacks/:id?', layout: 'panel', page: () => import('./page/KnowledgeStacksPage.vue') }] : [],
  footer: [{
    id: 'knowledge-stack',
    order: 50,
    label: 'knowledgeStack.page',
    icon: 'tabler:stack-2',
    route: '/knowledge-stacks',
    desktopOnly: true,
    // Gives a promise of the whole module, unlike the entries that pick one function out of it
    // with `then`.
    activity: () => import('./page/composingActivity.ts'),
  }],
  startUp: {
    'knowledge stacks follow their sources': () => isRunningAsApp && import('./watching/backgroundWatch.ts').then(m => m.startBackgroundWatch()),
    'chunks of deleted replies': () => import('./retrieval/keptChunks.ts').then(m => m.deleteForgottenChunks()),
  },
  restsOnArrival: [db => import('./watching/putStacksToRest.ts').then(m => m.putStacksToRest(db))],
  squadTasks: ['piiScrubbing'],
  answers: { findStackSettings: chosen => import('./retrieval/querySettings.ts').then(m => m.resolveEffectiveKnowledgeStacksInfo(chosen)) },
  requestSteps: [{
    id: 'knowledge-stacks',
    order: 20,
    // The promise is returned, so whoever runs the steps can wait for the stacks and sees a failed
    // import as a failed step.
    collect: context => import('./retrieval/collectKnowledgeStacks.ts').then(m => m.collectKnowledgeStacks(context)),
  }],
  // The stores lie with the desktop process.
  composer: isRunningAsApp
    ? [{
        id: 'knowledge-stacks',
        order: 50,
        group: 'data',
        defaultVisible: true,
        button: () => import('./composer/KnowledgeStacksButton.vue'),
        menuEntry: { label: 'knowledgeStack.addon.label', icon: 'tabler:stack-2' },
        picker: () => import('./composer/StackPicker.vue'),
        status: () => import('./composer/KnowledgeStacksStatus.vue'),
      }]
    : [],
  conversationMenus: isRunningAsApp
    ? [() => {
        // Read inside the function, so the menu belongs to the conversation that is active when it
        // is built, not when the program started.
        const { activeConversation } = useActiveTextConversationSession()
        const { isTransient, isVapor } = activeConversation
        return [{
          label: t('knowledgeStack.addTo.label'),
          icon: 'tabler:stack-2',
          visible: !isTransient && !isVapor,
          // `void` drops the promise: the command returns at once, and the menu does not wait for
          // the import or the adding.
          command: () => void import('./addTo/addToStack.ts').then(m => m.addConversationToStack(activeConversation)),
        }]
      }]
    : [],
  messageContexts: [{
    id: 'knowledgeStackChunks',
    order: 30,
    title: 'message.context.knowledge',
    icon: 'tabler:stack-2',
    // A message without this id has no kept chunks to show. `load` relies on that with its `!` and
    // must only be called for messages that have one.
    referenceOf: ({ knowledgeStackChunksId }) => knowledgeStackChunksId,
    load: ({ knowledgeStackChunksId }) => findConversationTextMessageKnowledgeStackChunksById(knowledgeStackChunksId!),
    // Undefined means that there is no record or that it has no list; a record with an empty list
    // counts as 0.
    count: (_, record?: ConversationTextMessageKnowledgeStackChunksRow | null) => record?.chunks?.length,
    list: () => import('./message/ReplySources.vue'),
  }],
  projectFields: isRunningAsApp
    ? [{
        id: 'knowledge-stacks',
        order: 25,
        component: () => import('./composer/ProjectKnowledgeField.vue'),
        // A new project, or one without stacks, passes undefined on to the choices.
        load: async (formId, project) => (await choicesOf(formId)).load('knowledgeStacksInfo', project?.extras?.knowledgeStacksInfo as never),
        async valuesOf(formId) {
          const { knowledgeStacksInfo } = (await choicesOf(formId)).chosen
          // When no stack is chosen, the field is given as undefined and not as settings with an
          // empty list. Otherwise a copy is handed out, so that replacing a field in the choices
          // later does not change what is being saved.
          return { extras: { knowledgeStacksInfo: knowledgeStacksInfo?.knowledgeStackIds.length ? { ...knowledgeStacksInfo } : undefined } }
        },
      }]
    : [],
}
