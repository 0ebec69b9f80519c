import { Node } from '@tiptap/core'
import { VueNodeViewRenderer } from '@tiptap/vue-3'
import ForgeWriterPromptBox from './ForgeWriterPromptBox.vue'

function kept(name: string) {
  return {
    default: '',
    parseHTML: (element: HTMLElement) => element.getAttribute(`data-${name}`) ?? '',
    renderHTML: (attributes: Record<string, unknown>) => attributes[name] ? { [`data-${name}`]: attributes[name] } : {},
  }
}

/** A place in the document where a model writes. Its texts are kept with the document and never become part of the message. */
export const forgeWriter = Node.create({
  name: 'forgeWriter',
  group: 'block',
  atom: true,
  selectable: false,
  addAttributes: () => ({ prompt: kept('prompt'), answer: kept('answer') }),
  parseHTML: () => [{ tag: 'div[data-forge-writer]' }],
  renderHTML: ({ HTMLAttributes }) => ['div', { 'data-forge-writer': '', ...HTMLAttributes }],
  addNodeView: () => VueNodeViewRenderer(ForgeWriterPromptBox),
})
