import type { Room } from '#ui/core/room.ts'
import { CONVERSATION_TEXT_TYPE_FORGE_CANVAS } from '#ui/core/conversations/conversationTypes.ts'
import { commitOpenDocuments, storeOpenCanvases } from './document/openDocuments.ts'

/** Replies as documents that are written and rewritten together with a model. */
export const forge: Room = {
  name: 'forge',
  conversationKinds: [{
    id: 'forge',
    storedType: CONVERSATION_TEXT_TYPE_FORGE_CANVAS,
    flag: 'isForgeCanvas',
    mnemonic: 'fc',
    order: 30,
    icon: 'tabler:writing',
    label: 'studio3.conversation.create.newForgeCanvas',
    bar: () => import('./canvas/ForgeSplitBar.vue'),
    messages: () => import('./canvas/ForgeCanvas.vue'),
  }],
  // A copy, an export and the next reply take the document as it stands on the page.
  beforeRead: [commitOpenDocuments],
  beforePacking: [storeOpenCanvases],
  // The user may open another page while the prompt waits for its files.
  beforeSend: [commitOpenDocuments],
  beforePrompt: [async splitId => (await import('./canvas/chosenVersion.ts')).repeatChosenVersion(splitId)],
  squadTasks: ['forgeContentGeneration'],
  answers: {
    forgeEditor: () => import('./editor/ForgeMessageEditor.vue'),
    writeDocument: async (node, html) => (await import('./document/messageDocument.ts')).writeDocument(node, html),
  },
}
