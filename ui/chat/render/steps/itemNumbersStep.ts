import type { Root } from 'mdast'
import type { VFile } from 'vfile'
import { visit } from 'unist-util-visit'

/** Languages that write a dot behind the day. */
const LANGUAGES = ['de', 'de-AT', 'da', 'nb', 'fi', 'cs', 'sk', 'sl', 'hr', 'sr-Latn', 'et', 'is']

function nameMonths(): string {
  const names = LANGUAGES.flatMap((language) => {
    const format = new Intl.DateTimeFormat(language, { day: 'numeric', month: 'long' })
    return Array.from({ length: 12 }, (_, month) => format.formatToParts(new Date(2027, month, 1)).find(({ type }) => type === 'month')!.value)
  })
  return [...new Set(names)].join('|')
}

let date: RegExp | undefined
/** "2. 4. 2026", "2. April": markdown takes the day for the number of an item. The names of months take some milliseconds, so only the first list that needs them asks. */
const startsWithDate = (item: string): boolean => (date ??= new RegExp(String.raw`^\d{1,2}\. (?:\d{1,2}\. \d{4}(?!\d)|(?:${nameMonths()})(?!\p{L}))`, 'iu')).test(item)

/** HTML counts on from the first number. Each item keeps its own, unless all are 0 or 1: many models write "1." before each. */
export function itemNumbersStep() {
  return (tree: Root, file: VFile): void => visit(tree, 'list', ({ ordered, children }, index, parent) => {
    const items = ordered ? children.map(({ position }) => String(file.value).slice(position!.start.offset, position!.end.offset)) : []
    // Markdown takes an answer that is only a number, "2018.", for a list with one empty item.
    const isNumber = children[0]?.children.length === 0
    // A date alone, as above a letter. One with more behind it may be an item: "4. April 2026:" the fourth month of a list.
    const isDate = () => parent?.type !== 'listItem' && /^\d{1,2}\. \S+ \d{4}\.?$/.test(items[0]!) && startsWithDate(items[0]!)
    if (items.length === 1 && parent && (isNumber || isDate())) {
      parent.children[index!] = { type: 'paragraph', children: [{ type: 'text', value: items[0]! }] }
      return
    }
    const numbers = items.map(item => Number.parseInt(item))
    const isCounted = numbers.every((number, index) => number === numbers[0]! + index)
    const isRepeated = numbers[0]! <= 1 && numbers.every(number => number === numbers[0])
    if (!isCounted && !(isRepeated && !items.every(startsWithDate)))
      children.forEach((item, index) => item.data = { ...item.data, hProperties: { value: String(numbers[index]) } })
  })
}
