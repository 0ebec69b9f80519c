/*
 * Connects the suggestion plugin with the search for commands and a Vue menu. The plugin finds the
 * sign before the caret, `allow` decides whether it counts, the letters after it become the query,
 * and the chosen command runs on the editor. `menu` and `unmount` are set in onStart and used
 * until onExit.
 */
import type { ForgeSlashCommand, ForgeSlashCommandGroup } from './slashCommands.ts'
import { Extension } from '@tiptap/core'
import { findSuggestionMatch, Suggestion } from '@tiptap/suggestion'
import { VueRenderer } from '@tiptap/vue-3'
import ForgeSlashCommandMenu from './ForgeSlashCommandMenu.vue'
import { findSlashCommands } from './slashCommands.ts'

/** With a Japanese input method, the key gives the second sign. */
const SIGNS = ['/', '／']

/** Opens the menu of blocks for a line that begins with "/". */
export const forgeSlashCommands = Extension.create({
  name: 'forgeSlashCommands',
  addProseMirrorPlugins() {
    return [Suggestion<ForgeSlashCommandGroup, ForgeSlashCommand>({
      editor: this.editor,
      char: '/',
      allowSpaces: true,
      startOfLine: true,
      // The matcher looks for one sign at a time, so it runs once for each, and the first match
      // counts.
      findSuggestionMatch: trigger => SIGNS.map(char => findSuggestionMatch({ ...trigger, char })).find(Boolean) ?? null,
      allow({ state, range }) {
        const { parent, depth } = state.doc.resolve(range.from)
        // Depth 1 leaves out paragraphs in lists and quotes. Two blanks at the end close the menu,
        // which could otherwise stay open, as spaces are allowed.
        return depth === 1 && parent.type.name === 'paragraph' && SIGNS.includes(parent.textContent.charAt(0)) && !parent.textContent.endsWith('  ')
      },
      items: ({ query }) => findSlashCommands(query),
      command({ editor, range, props }) {
        // Comes before the action, which must find the line empty: insertTable counts the place of
        // the first cell from it.
        editor.commands.deleteRange(range)
        props.action(editor)
        // The writer takes the focus itself.
        if (props.name !== 'forgeWriter')
          editor.commands.focus()
      },
      render() {
        let menu: VueRenderer | undefined
        let unmount: (() => void) | undefined
        return {
          onStart(props) {
            menu = new VueRenderer(ForgeSlashCommandMenu, { props, editor: props.editor })
            unmount = menu.element instanceof HTMLElement ? props.mount(menu.element) : undefined
          },
          onUpdate: props => menu?.updateProps(props),
          // While an input method composes, keys such as Enter belong to it and must not choose a
          // command.
          onKeyDown: ({ event }) => event.isComposing ? false : (menu?.ref as { onKey: (event: KeyboardEvent) => boolean } | null)?.onKey(event) ?? false,
          onExit() {
            unmount?.()
            menu?.destroy()
          },
        }
      },
    })]
  },
})
