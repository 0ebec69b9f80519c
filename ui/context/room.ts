/*
 * Describes to the app what this room adds: pages, a footer entry, composer controls, a request
 * step, and handlers for sending, pasting and dropping. Components and most handlers sit behind
 * functions that import their module when called, so creating this object loads none of them. What
 * is imported at the top is loaded at once, so it should stay small.
 */
import type { Room } from '#ui/core/room.ts'
import { updateConversationTextMessage } from '#ui/data/conversations/messages.ts'
import { dataHolders } from './library/dataHolders.ts'
import { isChoosingFor } from './selector/choosing.ts'

/**
 * Sending, pasting and dropping share this import. A module is evaluated once, so they all work on
 * the same state.
 */
const moments = () => import('./sending/splitMoments.ts')
const ofProject = () => import('./selector/projectAttachments.ts')

/** Files, pictures, pages and videos that models read, and the library that keeps them. */
export const context: Room = {
  name: 'context',
  commands: [
    { name: 'openContextStudio', icon: 'tabler:paperclip', keywords: ['attachments', 'files', 'pictures'], to: '/context-studio' },
  ],
  pages: [
    { path: '/context-studio/:section', page: () => import('./studio/ContextStudioPage.vue'), layout: 'panel' },
    // The second path is the former address of the page.
    ...['/context-studio', '/attachments-manager/:rest(.*)*'].map(path => ({
      path,
      page: () => import('./studio/ContextStudioPage.vue'),
      // Returning a path redirects, so these addresses never show the page themselves but open the
      // section "all".
      beforeEnter: () => '/context-studio/all',
    })),
  ],
  footer: [{ id: 'context-studio', order: 60, label: 'attachmentsManager.title', icon: 'tabler:paperclip', route: '/context-studio' }],
  squadTasks: ['attachmentsImageMetadataProcessing', 'attachmentsDocumentMetadataProcessing'],
  startUp: { attachments: () => import('./library/startLibrary.ts').then(m => m.startLibrary()) },
  attachmentHolders: dataHolders,
  requestSteps: [{
    id: 'attachment-folders',
    order: 40,
    // Runs for each request that reaches this step; the step itself returns at once in push mode.
    collect: request => import('./request/collectDynamicAttachments.ts').then(m => m.collectDynamicAttachments(request)),
  }],
  beforeSend: [async splitId => (await moments()).untilFilesArrived(splitId)],
  afterSend: [async sent => (await moments()).afterPrompt(sent)],
  composer: [{
    id: 'attachment',
    order: 60,
    group: 'data',
    defaultVisible: true,
    button: () => import('./composer/AttachmentButton.vue'),
    picker: () => import('./selector/AttachmentSelector.vue'),
  }],
  composerStrips: [{ place: 'inside', order: 10, component: () => import('./composer/AttachmentTray.vue') }],
  messageContexts: [{
    id: 'attachments',
    order: 10,
    title: 'message.context.attachments',
    icon: 'tabler:paperclip',
    // Changes when attachments are added, removed or reordered: a and b give "a,b". A message
    // without a list gives undefined.
    referenceOf: ({ attachments }) => attachments?.map(({ id }) => id).join(),
    count: ({ attachments }) => attachments?.length,
    list: () => import('./message/MessageAttachments.vue'),
    folding: {
      // Only an explicit true folds the list, so messages without extras show it open.
      isFolded: ({ extras }) => extras?.isAttachmentsCollapsed === true,
      fold(node, isAttachmentsCollapsed) {
        // The node is shared: all places that show the message follow.
        node.extras = { ...node.extras, isAttachmentsCollapsed }
        // Storing is not awaited, as the node already shows the new state. Only the changed key is
        // passed on, not all extras.
        void updateConversationTextMessage(node.id, { extras: { isAttachmentsCollapsed } })
      },
    },
  }],
  systemPromptNotes: [() => import('./message/ProjectAttachments.vue')],
  projectFields: [{
    id: 'attachments',
    order: 10,
    component: () => import('./selector/ProjectAttachmentsField.vue'),
    // Loading and reading back the values of a form go through the same module, each with the id
    // of the form.
    load: async (formId, project) => (await ofProject()).loadProjectAttachments(formId, project),
    valuesOf: async formId => (await ofProject()).projectAttachmentValues(formId),
    isAway: isChoosingFor,
  }],
  answers: {
    // Hands all arguments on as they come, so a change to the parameters of the builder needs no
    // change here.
    buildAttachmentPromptParts: (...args) => import('./request/buildAttachmentPromptParts.ts').then(m => m.buildAttachmentPromptParts(...args)),
    attachmentsOfReply: media => import('./sending/attachmentsOfReply.ts').then(m => m.attachmentsOfReply(media)),
    handlePaste: async (splitId, files) => (await moments()).attachFiles(splitId, files),
    handleDrop: async (splitId, dropped) => (await moments()).attachDropped(splitId, dropped),
  },
}
