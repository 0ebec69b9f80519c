import type { AnyExtension, Mark } from '@tiptap/core'
import { Extension } from '@tiptap/core'
import { Details, DetailsContent, DetailsSummary } from '@tiptap/extension-details'
import { StarterKit } from '@tiptap/starter-kit'
import { fileNameIn } from '#ui/chat/render/codeMeta.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { forgeWriter } from '../rewrite/forgeWriter.ts'
import { blockDirections } from './blockDirections.ts'
import { codeColours } from './codeColours.ts'
import { codeIndentation } from './codeIndentation.ts'
import { formula, picture, readings, shifted } from './inlineParts.ts'
import { listItem } from './listItem.ts'
import { placeholders } from './placeholders.ts'
import { rewrittenRangePlugin } from './rewrittenRange.ts'
import { forgeSlashCommands } from './slashCommandsExtension.ts'
import { tables } from './tables.ts'
import { withTypedSigns } from './typedEmphasis.ts'

/** What follows the language of code, and whether its lines are only indented. A file name is shown above the code. */
const codeMeta = Extension.create({
  name: 'codeMeta',
  addGlobalAttributes: () => [{
    types: ['codeBlock'],
    attributes: {
      meta: {
        default: undefined,
        parseHTML: ({ dataset }) => dataset.meta,
        renderHTML: ({ meta }) => meta ? { 'data-meta': meta, 'data-file-name': fileNameIn(meta as string) } : {},
      },
      isIndented: {
        default: false,
        parseHTML: ({ dataset }) => dataset.indented !== undefined,
        renderHTML: ({ isIndented }) => isIndented ? { 'data-indented': '' } : {},
      },
    },
  }],
})

/** Where a line of the text ended before anybody edited it. */
const softBreaks = Extension.create({
  name: 'softBreaks',
  addGlobalAttributes: () => [{
    types: ['hardBreak'],
    attributes: {
      isSoft: {
        default: false,
        parseHTML: ({ dataset }) => dataset.soft !== undefined,
        renderHTML: ({ isSoft }) => isSoft ? { 'data-soft': '' } : {},
      },
    },
  }],
})

const basics = StarterKit.extend({
  addExtensions() {
    return this.parent!().map((extension) => {
      // Code within a text may be bold or a link. It is marked last: markdown knows nothing within code.
      if (extension.name === 'code')
        return (extension as Mark).extend({ excludes: 'code', priority: 1 })
      return ['bold', 'italic', 'strike'].includes(extension.name) ? withTypedSigns(extension as Mark) : extension
    })
  },
})

/** Messages link nothing else by themselves either: "README.md" and "the end.So" are no addresses. */
const isAddress = (text: string): boolean => /^(?:[a-z][a-z\d+-]*:|www\.|[^\s@]+@)/i.test(text)

/** All that a document can hold: what markdown can say, folded sections, and the writer. */
export function forgeExtensions(codeTheme: () => string): AnyExtension[] {
  return [
    basics.configure({
      listItem: false,
      underline: { HTMLAttributes: { 'data-markup': '' } },
      link: { openOnClick: false, defaultProtocol: 'https', shouldAutoLink: isAddress },
    }),
    ...tables,
    listItem,
    formula,
    picture,
    ...shifted,
    ...readings,
    forgeWriter,
    Details.configure({
      persist: true,
      openWithoutDelay: true,
      HTMLAttributes: { class: 'details' },
      renderToggleButton: ({ element, isOpen }) => {
        element.ariaLabel = t('forge.toggleDetails')
        element.ariaExpanded = String(isOpen)
      },
    }),
    DetailsSummary.configure({ HTMLAttributes: { class: 'details-summary' } }),
    DetailsContent.configure({ HTMLAttributes: { class: 'details-content' } }),
    Extension.create({ name: 'rewriting', addProseMirrorPlugins: () => [rewrittenRangePlugin()] }),
    // In code, which has no formats, these keys must not run the program's shortcuts.
    Extension.create({ name: 'formatKeys', priority: 1, addKeyboardShortcuts: () => ({ 'Mod-b': () => true, 'Mod-Shift-s': () => true }) }),
    // Where a line of a list can go no deeper, the next words still belong to the line.
    Extension.create({ name: 'tabInLists', priority: 1, addKeyboardShortcuts: () => ({ Tab: ({ editor }) => editor.isActive('listItem') }) }),
    forgeSlashCommands,
    codeMeta,
    codeIndentation,
    softBreaks,
    blockDirections,
    codeColours(codeTheme),
    placeholders,
  ]
}
