import { Node } from '@tiptap/core'
import { UndoRedo } from '@tiptap/extensions'
import { VueNodeViewRenderer } from '@tiptap/vue-3'
import PromptPillView from './PromptPillView.vue'

/** Lines of text with pills in them. Pasted formats find nothing here to stay in. */
export const promptExtensions = [
  Node.create({ name: 'doc', topNode: true, content: 'paragraph+' }),
  Node.create({
    name: 'paragraph',
    content: 'inline*',
    parseHTML: () => [{ tag: 'p' }],
    renderHTML: () => ['p', { dir: 'auto' }, 0],
    // Enter begins a new line with any modifier: the key that sends never comes here.
    addKeyboardShortcuts() {
      return Object.fromEntries(['Shift', 'Alt', 'Ctrl', 'Meta'].map(modifier => [`${modifier}-Enter`, () => this.editor.commands.splitBlock()]))
    },
  }),
  Node.create({ name: 'text', group: 'inline' }),
  Node.create({
    name: 'pill',
    group: 'inline',
    inline: true,
    atom: true,
    selectable: false,
    addAttributes: () => ({ kind: {}, label: {}, text: {}, path: {} }),
    renderHTML: ({ node }) => ['span', node.attrs.text as string],
    addNodeView: () => VueNodeViewRenderer(PromptPillView),
  }),
  UndoRedo,
]
