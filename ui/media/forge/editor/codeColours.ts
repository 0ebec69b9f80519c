/*
 * Colours the code blocks of a document with inline decorations, so the document itself stays
 * unchanged. A short timer starts a pass that highlights the blocks with no entry yet in a shared
 * map, stores their colours by node, and then dispatches a transaction that carries only a flag.
 * On that flag the plugin state rebuilds its decorations from the map; any other transaction just
 * moves the old ones along. A new theme replaces the map, so that the next pass starts from
 * nothing.
 */
import type { Node } from '@tiptap/pm/model'
import type { EditorView } from '@tiptap/pm/view'
import type { ElementContent } from 'hast'
import { Extension } from '@tiptap/core'
import { Plugin, PluginKey } from '@tiptap/pm/state'
import { Decoration, DecorationSet } from '@tiptap/pm/view'
import { toString } from 'hast-util-to-string'
import { watch } from 'vue'
import { lazyHighlightDefaults } from '#ui/chat/render/lazyHighlightDefaults.ts'
import { highlightCode } from '#ui/chat/render/renderBesidePage.ts'

interface Colour { from: number, to: number, style: string }

const key = new PluginKey<DecorationSet>('codeColours')

/** The colours of a text, by place. */
function coloursOf(lines: readonly ElementContent[]): Colour[] {
  const colours: Colour[] = []
  let place = 0
  // An element without a style only passes on its children, while a styled one is taken whole. A
  // styled "let" followed by a plain " x" gives one colour from 0 to 3 and leaves `place` at 5.
  const walk = (nodes: readonly ElementContent[]): void => nodes.forEach((node) => {
    const style = node.type === 'element' && node.properties.style
    const from = place
    if (node.type === 'element' && !style)
      return walk(node.children)
    place += toString(node).length
    if (style)
      colours.push({ from, to: place, style: String(style) })
  })
  walk(lines)
  return colours
}

/** Colours code while it is written, in the theme of the messages. */
export function codeColours(theme: () => string): Extension {
  // Nodes are immutable: an edited block is a new node without an entry, and untouched blocks keep
  // theirs. `null` means that colours were asked for but are not there.
  let known = new WeakMap<Node, Colour[] | null>()

  function decorationsOf(doc: Node): DecorationSet {
    const decorations: Decoration[] = []
    doc.descendants((node, position) => {
      // A node's position lies before its opening, so its text begins one further: colour 0 to 3
      // of a block at 10 covers 11 to 14.
      for (const { from, to, style } of known.get(node) ?? [])
        decorations.push(Decoration.inline(position + 1 + from, position + 1 + to, { style }))
      return !node.isTextblock
    })
    return DecorationSet.create(doc, decorations)
  }

  async function colour(view: EditorView): Promise<void> {
    // Kept for the whole pass, as `known` may be replaced while the highlighter is awaited.
    const colours = known
    const blocks: Node[] = []
    view.state.doc.descendants((node) => {
      if (node.type.name === 'codeBlock' && node.attrs.language && !known.has(node) && node.textContent.length <= lazyHighlightDefaults.maxBlockCharsHighlight)
        blocks.push(node)
      return !node.isTextblock
    })
    if (blocks.length === 0)
      return
    await Promise.all(blocks.map(async (node) => {
      // Set before waiting, so that a pass begun meanwhile does not ask for the same block again.
      // It remains if highlighting fails, and the block is then not retried until it is edited or
      // the theme changes.
      colours.set(node, null)
      const { lines } = await highlightCode({ code: node.textContent, language: String(node.attrs.language), theme: theme() })
      colours.set(node, coloursOf(lines))
    }))
    // Another theme may have been chosen meanwhile.
    if (!view.isDestroyed && colours === known)
      view.dispatch(view.state.tr.setMeta(key, true))
  }

  return Extension.create({
    name: 'codeColours',
    addProseMirrorPlugins: () => [new Plugin<DecorationSet>({
      key,
      state: {
        init: () => DecorationSet.empty,
        // Mapping keeps the colours on their words while one types, until the next pass is done.
        apply: (tr, decorations) => tr.getMeta(key) ? decorationsOf(tr.doc) : decorations.map(tr.mapping, tr.doc),
      },
      props: { decorations: state => key.getState(state) },
      view(view) {
        let timer: ReturnType<typeof setTimeout> | undefined
        function colourIn(ms: number): void {
          clearTimeout(timer)
          timer = setTimeout(() => void colour(view).catch(() => {}), ms)
        }
        colourIn(0)
        const stopWatching = watch(theme, () => {
          known = new WeakMap()
          colourIn(0)
        })
        return {
          // The flagged transaction leaves the document equal and so starts no further pass. Each
          // edit restarts the wait of 200 ms.
          update: (_, { doc }) => doc.eq(view.state.doc) || colourIn(200),
          destroy() {
            stopWatching()
            clearTimeout(timer)
          },
        }
      },
    })],
  })
}
