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
import { EXIT, visit } from 'unist-util-visit'
import { citationAnchorsStep, citationMarkersStep } from './citations.ts'
import { codeBlocksStep } from './codeBlocks.ts'
import { collapsingTagsStep } from './collapsingTags.ts'
import { diagramStep } from './diagramStep.ts'
import { directionStep } from './directionStep.ts'
import { fileLinksStep } from './fileLinks.ts'
import { linkToggleStep, tableScrollStep } from './links.ts'
import { mathStep } from './mathStep.ts'
import { MARKDOWN_SANITIZE_SCHEMA } from './sanitizeSchema.ts'

/** Parsing raw HTML rebuilds the whole tree: only where there is some. */
function rawHtmlStep() {
  const parse = rehypeRaw({ tagfilter: true })
  return (tree: Root, file: VFile): Root => {
    let hasRaw = false
    visit(tree, 'raw', () => {
      hasRaw = true
      return EXIT
    })
    return hasRaw ? parse(tree, file) : tree
  }
}

/** The chain from markdown to HTML for the chosen rendering modules. What one render needs beside the text is its file's `data.render`. */
export function createMarkdownProcessor(modules: ReadonlySet<string>) {
  const step = <T>(module: string, plugin: T): T | (() => undefined) => modules.has(module) ? plugin : () => undefined
  return unified()
    .use(remarkParse)
    .use(step('math', remarkMath))
    .use(step('gfm', remarkGfm))
    .use(step('citations', citationMarkersStep))
    .use(step('collapse', collapsingTagsStep))
    // The sanitiser gives ids their prefix.
    .use(remarkRehype, { allowDangerousHtml: true, clobberPrefix: '' })
    .use(rawHtmlStep)
    .use(step('fileLinks', fileLinksStep))
    .use(rehypeSanitize, MARKDOWN_SANITIZE_SCHEMA)
    // From here on only our own markup joins in.
    .use(tableScrollStep)
    .use(directionStep)
    .use(linkToggleStep, { isEnabled: modules.has('links') })
    .use(step('citations', citationAnchorsStep))
    .use(step('math', mathStep))
    .use(step('mermaid', diagramStep))
    .use(codeBlocksStep, { isHighlighted: modules.has('code'), isCollapsed: modules.has('codeCollapse') })
    .use(function () {
      this.compiler = tree => toHtml(tree as Root, { allowDangerousHtml: true })
    })
    .freeze()
}
