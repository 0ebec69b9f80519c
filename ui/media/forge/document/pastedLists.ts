/** A list that may get further items, with the level that Word gives it. */
interface OpenList { level: number, list: HTMLElement }

/** Signs that markdown can do without: "3.", "·", "o", or none. A box says whether something is done. */
const SIGN_OF_ITEM = /^(?:(\d+)[.)]|\p{Script=Latin}|[^\p{L}\p{N}☐☑☒]?)$/u
/** "q" in one of these is a drawn bullet. In other fonts, "A" and "B" count the items. */
const FONTS_OF_BULLETS = '[style*="Symbol"], [style*="dings"]'
const isCounted = (text: string, sign: Element): boolean => /^(?!o)\p{L}$/u.test(text) && !sign.closest(FONTS_OF_BULLETS)

function goesOn({ list }: OpenList, number: string | undefined): boolean {
  return list instanceof HTMLOListElement ? list.start + list.childElementCount === Number(number) : number === undefined
}

function createList(number: string | undefined): HTMLElement {
  return number === undefined ? document.createElement('ul') : Object.assign(document.createElement('ol'), { start: Number(number) })
}

/** Word writes items as paragraphs, each with its level, and with its sign as text. */
function readWordLists(body: HTMLElement): void {
  /** The list right before a paragraph, and those at the ends of its last items. */
  let open: OpenList[] = []
  for (const line of body.querySelectorAll<HTMLElement>('p, h1, h2, h3, h4, h5, h6')) {
    const level = Number(/mso-list:[^;]*\blevel(\d)/.exec(line.getAttribute('style') ?? '')?.[1])
    const sign = level ? line.querySelector('[style*="mso-list:"]') : null
    if (!sign)
      continue
    const text = sign.textContent.trim()
    const found = SIGN_OF_ITEM.exec(text)
    // A cell has one line, in which the signs part the items.
    if (!found || isCounted(text, sign) || line.tagName !== 'P' || line.closest('td, th')) {
      sign.replaceWith(text && `${text} `)
      continue
    }
    sign.remove()
    const number = found[1]
    open = open[0]?.list === line.previousElementSibling ? open.filter(outer => outer.level <= level) : []
    if (open.at(-1)?.level === level && !goesOn(open.at(-1)!, number))
      open.pop()
    if (open.at(-1)?.level !== level) {
      const list = createList(number)
      const outer = open.at(-1)?.list.lastElementChild
      outer ? outer.append(list) : line.before(list)
      open.push({ level, list })
    }
    const item = document.createElement('li')
    open.at(-1)!.list.append(item)
    item.append(line)
  }
}

/** A list that begins another list, with no item around it. */
const INNER_LIST = ':is(ol, ul) > :is(ol, ul):first-child'

/** Copied from an inner list, items bring the outer ones along, which are empty. */
function dropOuterLists(body: HTMLElement): void {
  for (let inner = body.querySelector(INNER_LIST); inner; inner = body.querySelector(INNER_LIST)) {
    const outer = inner.parentElement!
    outer.before(inner)
    if (outer.childElementCount === 0)
      outer.remove()
  }
}

/** Lists of Word and Google Docs as other programs write them. */
export function readPastedLists(html: string): string {
  if (!/mso-list:|<[ou]l\b[^<>]*>\s*<[ou]l\b/i.test(html))
    return html
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  readWordLists(body)
  dropOuterLists(body)
  // The styles in the head make passages bold or italic.
  return body.parentElement!.innerHTML
}
