/**
 * Tells paths of files from other words by their text alone, without looking at a disk.
 * `findFileMentions` is strict, as it searches prose, and wants a folder and a known ending.
 * `readFilePath` only cleans a single text, so its callers still have to ask `hasFileShape` and
 * `looksLikeWebAddress`.
 */
const EXTENSIONS = 'ts tsx mts cts js jsx mjs cjs vue svelte json jsonc json5 md mdx txt rst adoc tex html htm css scss sass less xml svg yaml yml toml ini cfg conf env lock csv tsv sql db sqlite sh bash zsh fish ps1 bat cmd py ipynb rb php java kt kts swift scala go rs c h cc cpp hpp cs fs dart lua pl r jl ex exs erl hs ml clj gradle cmake mk proto graphql tf log diff patch pdf doc docx xls xlsx ppt pptx odt ods png jpg jpeg gif webp avif ico bmp mp3 wav ogg mp4 mov webm zip tar gz tgz 7z wasm exe dll so dylib'
  .split(' ')
const HAS_KNOWN_EXTENSION = new RegExp(String.raw`[^\\/]\.(?:${EXTENSIONS.join('|')})$`, 'i')
const WEB_ADDRESS = /^(?:(?!file:)[a-z][a-z\d+.-]+:|\/\/|www\.|localhost(?::\d+)?(?:\/|$)|(?:[\w-]+\.)+(?:com|org|net|io|dev|ai|app|edu|gov|info)(?::\d+)?(?:[/?#]|$))/i
const LINE = /(?<=.)(?::\d+(?:[-:]\d+)?|#L\d+(?:-L?\d+)?)$/

// A folder and an ending that files have: prose such as "and/or" or "Node.js" has not both.
const MENTION = new RegExp(
  String.raw`(?<![\w/\\.:@~+-])(?:[a-z]:[\\/]|~?\/)?(?:[\w@.+-]+[\\/])+[\w@.+-]*\.(?:${EXTENSIONS.join('|')})(?::\d+(?:[-:]\d+)?)?(?![\w/\\-])`,
  'gi',
)

/**
 * A stray percent sign, as in "100%.md", makes decoding throw; the text is then taken as it
 * stands.
 */
function decode(text: string): string {
  try {
    return decodeURIComponent(text)
  }
  catch {
    return text
  }
}

export const looksLikeWebAddress = (text: string): boolean => WEB_ADDRESS.test(text)

/** A path without the line behind it. Addresses of links are percent-encoded and may hold spaces. */
export function readFilePath(text: string, { isAddress = false } = {}): string | undefined {
  const full = isAddress ? decode(text.replace(/^file:(?:\/\/)?(?:\/(?=[a-z]:))?/i, '')) : text
  // Tested after decoding, so that an encoded line break is found as well.
  if (!full || /^[#?]/.test(full) || /[\r\n\0]/.test(full) || (!isAddress && /\s/.test(full)))
    return
  return full.replace(LINE, '')
}

export const lastSegment = (path: string): string => path.split(/[\\/]/).findLast(Boolean) ?? path

export function hasFileShape(path: string): boolean {
  // An unknown ending counts only behind a folder: "docs/a.xyz" passes, "a.xyz" does not.
  return HAS_KNOWN_EXTENSION.test(path) || /[\\/](?:[^\\/]*[^\\/.]\.[a-z]\w{0,9}|\.[a-z][\w-]+|Makefile|Dockerfile|LICENSE|README)$/i.test(path)
}

export function findFileMentions(text: string): { mention: string, start: number }[] {
  // `MENTION` needs a slash, so text without one is spared the long pattern.
  return /[\\/]/.test(text)
    ? [...text.matchAll(MENTION)].map(({ 0: mention, index }) => ({ mention, start: index })).filter(({ mention }) => !looksLikeWebAddress(mention))
    : []
}
