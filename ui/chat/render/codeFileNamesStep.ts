import type { Root } from 'mdast'
import { visit } from 'unist-util-visit'

/** The file's name in what stands behind the language of a block: named as such, or a word that looks like one. */
function fileNameIn(words: string): string | undefined {
  const named = /(?:^|\s)(?:file|filename|path|title)=(['"]?)([^\s'"]+)\1(?=\s|$)/i.exec(words)?.[2]
  return named ?? words.split(/\s+/).map(word => word.replace(/^['"]|['"]$/g, '')).find(word => /[\\/]|\.[a-z\d]{1,12}$/i.test(word) && !/[={}]/.test(word))
}

/** Models say there which file the code belongs to. */
export function codeFileNamesStep() {
  return (tree: Root): void => visit(tree, 'code', (code) => {
    const dataFileName = fileNameIn(code.meta ?? '')
    if (dataFileName)
      code.data = { ...code.data, hProperties: { dataFileName } }
  })
}
