import type { Element, ElementContent, Parents, Root } from 'hast'
import type { VFile } from 'vfile'
import type { FilePath } from './filePaths.ts'
import { toString } from 'hast-util-to-string'
import { SKIP, visitParents } from 'unist-util-visit-parents'
import { element } from './codeBlockParts.ts'
import { classesOf } from './elementClasses.ts'
import { findFileMentions, hasFileShape, isWebAddress, lastSegment, splitFilePath } from './filePaths.ts'

const CHECKS_AT_ONCE = 4

/** `label`: what the text says. Where links open the file, its name is enough. */
function buildFileLink({ path, line }: FilePath, raw: string, label: ElementContent[] | undefined, classes: string[] = []): Element {
  const name = lastSegment(path)
  return element(
    'code',
    { className: [...classes, 'file-link'], dataFilePath: path, dataFilePathRaw: raw, dataFileName: name },
    ...label ?? [name, ...line ? [element('span', { className: ['fl-line'] }, `:${line}`)] : []],
  )
}

function buildDirectoryLink(path: string, raw: string, { children }: Element, classes: string[] = []): Element {
  return element('code', { className: [...classes, 'file-link'], dataFileKind: 'directory', dataFilePath: path, dataFilePathRaw: raw }, ...children)
}

interface Candidate { node: Element, parent: Parents, file: FilePath, raw: string }

/** `[name](path)` and `file:` addresses carry a path also when they stand as code. */
function readInlineCode(code: Element): { raw: string, isAddress: boolean } {
  const text = toString(code).trim()
  const address = /^\[[^\]]*\]\(<?([^<>]+?)>?\)$/.exec(text)?.[1] ?? (text.startsWith('file:') ? text : undefined)
  return { raw: address ?? text, isAddress: address !== undefined }
}

/** Paths in code, in prose and behind links become links to the file or folder. */
export function fileLinksStep() {
  return async (tree: Root, { data }: VFile): Promise<void> => {
    const { fileLinks, isStreaming } = data.render!
    const isApplicationRoute = (href: string) => href.startsWith('/') && fileLinks?.isApplicationRoute?.({ href }) === true
    const isDirectory = isStreaming ? undefined : fileLinks?.isDirectory
    const candidates: Candidate[] = []

    // A reply may bring such marks itself, to show one name and lead to another.
    visitParents(tree, 'element', ({ tagName, properties }) => {
      for (const name of Object.keys(properties).filter(name => name.startsWith('dataFile') || (tagName === 'code' && name === 'dataUrl')))
        delete properties[name]
    })
    visitParents(tree, (node, ancestors) => {
      const parent = ancestors.at(-1) as Parents | undefined
      const parentTag = parent?.type === 'element' ? parent.tagName : ''
      if (!parent || parentTag === 'pre' || parentTag === 'code')
        return
      if (node.type === 'text') {
        const pieces = linkMentions(node.value, fileLinks !== undefined)
        if (!pieces)
          return
        const index = parent.children.indexOf(node)
        parent.children.splice(index, 1, ...pieces as typeof parent.children)
        return [SKIP, index + pieces.length]
      }
      if (node.type !== 'element' || (node.tagName !== 'a' && node.tagName !== 'code'))
        return
      const { raw, isAddress } = node.tagName === 'a'
        ? { raw: String(node.properties.href ?? node.properties.dataUrl ?? '').trim(), isAddress: true }
        : readInlineCode(node)
      const file = splitFilePath(raw, { isAddress })
      if (file && !isWebAddress(raw) && !isWebAddress(file.path) && !(isAddress && isApplicationRoute(raw)))
        candidates.push({ node, parent, file, raw })
      return SKIP
    })

    const directories = isDirectory ? await findDirectories(candidates, isDirectory) : new Set<string>()
    for (const { node, parent, file, raw } of candidates) {
      const classes = node.tagName === 'code' ? classesOf(node) : []
      const next = directories.has(file.path)
        ? buildDirectoryLink(file.path, raw, node, classes)
        : hasFileShape(file.path) && buildFileLink(file, raw, fileLinks ? undefined : node.children, classes)
      if (next)
        parent.children[parent.children.indexOf(node)] = next
    }
  }
}

function linkMentions(text: string, isShort: boolean): ElementContent[] | undefined {
  const mentions = findFileMentions(text)
  if (mentions.length === 0)
    return
  let end = 0
  const pieces = mentions.flatMap(({ mention, start }): ElementContent[] => {
    const before = text.slice(end, start)
    end = start + mention.length
    return [{ type: 'text', value: before }, buildFileLink(splitFilePath(mention)!, mention, isShort ? undefined : [{ type: 'text', value: mention }])]
  })
  return [...pieces, { type: 'text', value: text.slice(end) }]
}

/** Asks once for each path, a few at a time: every question may cross to the desktop. */
async function findDirectories(candidates: Candidate[], isDirectory: (target: { filePath: string }) => Promise<boolean>): Promise<Set<string>> {
  const isAskedFor = ({ node, file }: Candidate) => node.tagName === 'a' || /[\\/]/.test(file.path)
  const paths = [...new Set(candidates.filter(isAskedFor).map(({ file }) => file.path))]
  const directories = new Set<string>()
  async function askForNext(): Promise<void> {
    for (let filePath = paths.shift(); filePath !== undefined; filePath = paths.shift()) {
      try {
        if (await isDirectory({ filePath }))
          directories.add(filePath)
      }
      catch {
        // A path that cannot be looked at is no folder to open.
      }
    }
  }
  await Promise.all(Array.from({ length: CHECKS_AT_ONCE }, askForNext))
  return directories
}
