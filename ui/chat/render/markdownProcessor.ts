/*
 * Builds the chain that turns markdown into a string of HTML. The text is parsed, changed as a
 * markdown tree, turned into an HTML tree, sanitised, given further markup and written out. The
 * modules and the kind of text are fixed when a chain is built, while the data of each file
 * carries the settings of one render. The place of a step matters: what is added before the
 * sanitiser has to pass it, what is added behind it does not.
 */
import type { Root } from 'hast'
import type { VFile } from 'vfile'
import { toHtml } from 'hast-util-to-html'
import rehypeRaw from 'rehype-raw'
import rehypeSanitize from 'rehype-sanitize'
import remarkGfm from 'remark-gfm'
import remarkMath from 'remark-math'
import remarkParse from 'remark-parse'
import remarkRehype from 'remark-rehype'
import { unified } from 'unified'
import { visit } from 'unist-util-visit'
import { citationAnchorsStep, citationMarkersStep } from '../citations/citations.ts'
import { codeBlocksStep } from './codeBlocks.ts'
import { codeMetaStep } from './codeMeta.ts'
import { collapsingTagsStep } from './collapsingTags.ts'
import { fileLinksStep } from './fileLinks.ts'
import { escapeOtherTags } from './htmlTags.ts'
import { linkToggleStep, tableScrollStep } from './links.ts'
import { MARKDOWN_SANITIZE_SCHEMA } from './sanitizeSchema.ts'
import { resolveStandIns } from './standIns.ts'
import { comparisonsStep } from './steps/comparisonsStep.ts'
import { definitionsStep } from './steps/definitionsStep.ts'
import { diagramStep } from './steps/diagramStep.ts'
import { directionStep } from './steps/directionStep.ts'
import { headingLevelsStep } from './steps/headingLevelsStep.ts'
import { itemNumbersStep } from './steps/itemNumbersStep.ts'
import { latexStep } from './steps/latexStep.ts'
import { lineBreaksStep } from './steps/lineBreaksStep.ts'
import { longRowsStep } from './steps/longRowsStep.ts'
import { mathStep } from './steps/mathStep.ts'
import { numberRoomStep } from './steps/numberRoomStep.ts'
import { picturesStep } from './steps/picturesStep.ts'
import { promptStep, promptSyntax } from './steps/promptStep.ts'
import { starsInWordsStep } from './steps/starsInWordsStep.ts'
import { taskNamesStep } from './steps/taskNamesStep.ts'
import { bareAddressesStep } from './unspacedText.ts'

/** Parsing raw HTML rebuilds the whole tree: only where there is some. */
function rawHtmlStep() {
  // With the tag filter, tags such as <script>, <style> and <textarea> become text, so that an
  // open one cannot swallow what follows.
  const parse = rehypeRaw({ tagfilter: true })
  return (tree: Root, file: VFile): Root => {
    const found: { value: string }[] = []
    // Without `void`, visit would take the new length that push returns for the index at which to
    // go on.
    visit(tree, 'raw', node => void found.push(node))
    // Has to run before the parser, which leaves no raw nodes. It also runs when none were found,
    // so a file without `render` in its data fails here even if its text has no tags.
    escapeOtherTags(found, file.data.render!.isStreaming === true)
    // The parser builds a new tree, which takes the place of the old one only by being returned.
    return found.length > 0 ? parse(tree, file) : tree
  }
}

/**
 * A plugin that returns no transformer adds no step, and options given along with it have no
 * effect.
 */
const nothing = () => undefined

/** The chain from markdown to HTML for the chosen rendering modules. What one render needs beside the text is its file's `data.render`. */
export function createMarkdownProcessor(modules: ReadonlySet<string>, isPrompt = false) {
  // One name may switch several steps: without "gfm", the steps for bare addresses, long rows and
  // task names drop out together with the syntax.
  const step = <T>(module: string, plugin: T): T | (() => undefined) => modules.has(module) ? plugin : nothing
  return unified()
    .use(remarkParse)
    .use(isPrompt ? promptSyntax : nothing)
    .use(step('math', remarkMath))
    // One tilde means "about".
    .use(step('gfm', remarkGfm), { singleTilde: false })
    .use(step('gfm', bareAddressesStep))
    .use(step('gfm', longRowsStep))
    .use(isPrompt ? nothing : definitionsStep)
    .use(isPrompt ? nothing : latexStep)
    .use(itemNumbersStep)
    .use(comparisonsStep)
    .use(starsInWordsStep)
    .use(isPrompt ? promptStep : nothing)
    .use(codeMetaStep)
    .use(step('citations', citationMarkersStep))
    .use(step('collapse', collapsingTagsStep))
    // The steps before look for line ends in the text.
    .use(isPrompt ? nothing : lineBreaksStep)
    // The sanitiser gives ids their prefix.
    .use(remarkRehype, { allowDangerousHtml: true, clobberPrefix: '' })
    .use(rawHtmlStep)
    .use(step('fileLinks', fileLinksStep))
    .use(rehypeSanitize, MARKDOWN_SANITIZE_SCHEMA)
    // The steps behind the sanitiser add only our own markup.
    .use(picturesStep)
    .use(tableScrollStep)
    .use(step('gfm', taskNamesStep))
    .use(directionStep)
    .use(numberRoomStep)
    .use(headingLevelsStep)
    .use(linkToggleStep, { isEnabled: modules.has('links') })
    .use(step('citations', citationAnchorsStep))
    .use(step('math', mathStep))
    .use(step('mermaid', diagramStep))
    .use(codeBlocksStep, { isHighlighted: modules.has('code'), isCollapsed: modules.has('codeCollapse') })
    .use(function () {
      this.compiler = tree => resolveStandIns(toHtml(tree as Root, { allowDangerousHtml: true }))
    })
    .freeze()
}
