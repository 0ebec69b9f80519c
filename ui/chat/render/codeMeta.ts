import type { Root } from 'mdast'
import type { VFile } from 'vfile'
import { visit } from 'unist-util-visit'

/** The file's name in what stands behind the language of a block: named as such, or a word that looks like one. */
export function fileNameIn(meta: string): string | undefined {
  const [, , quoted, named = quoted] = /(?:^|\s)(?:file|filename|path|title)=(?:(['"])(.+?)\1|([^\s'"]+))(?=\s|$)/i.exec(meta) ?? []
  return named
    ?? meta.split(/\s+/).map(word => word.replace(/^['"]|['"]$/g, '')).find(word => /[\\/]\w|\.[a-z][a-z\d]{0,11}$/i.test(word) && !/[={}]/.test(word))
}

/**
 * Keeps the words behind a block's language, where models name its file: the page and edited text need them.
 * Marks what is code only because its lines are indented: mostly it is a play or a drawing.
 */
export function codeMetaStep() {
  return (tree: Root, file: VFile): void => visit(tree, 'code', (code) => {
    const isIndented = /^[ \t]/.test(String(file.value).slice(code.position?.start.offset ?? Infinity))
    if (code.meta || isIndented)
      code.data = { ...code.data, hProperties: { ...code.meta && { dataMeta: code.meta }, ...isIndented && { dataIndented: true } } }
  })
}
