import type { Directive } from 'vue'

interface StreamingHtml {
  /** What the renderer made, whole or block by block. */
  html?: string | readonly string[]
  isStreaming: boolean
}

interface Part {
  html: string
  /** The nodes as they were rendered, to be compared with the next ones: the reader may have changed `live`. */
  rendered?: ChildNode[]
  live: ChildNode[]
}

function parse(html: string): ChildNode[] {
  const template = document.createElement('template')
  template.innerHTML = html
  return [...template.content.childNodes]
}

function patchAttributes(live: Element, before: Element, after: Element): void {
  for (const name of new Set([...before.getAttributeNames(), ...after.getAttributeNames()])) {
    const value = after.getAttribute(name)
    if (value === before.getAttribute(name))
      continue
    if (value === null)
      live.removeAttribute(name)
    else
      live.setAttribute(name, value)
  }
}

function patchNode(live: ChildNode, before: ChildNode, after: ChildNode): void {
  if (before.isEqualNode(after))
    return
  if (live instanceof CharacterData) {
    const text = after.nodeValue ?? ''
    // Adding text at the end leaves a selection as it is.
    if (text.startsWith(live.data))
      live.appendData(text.slice(live.length))
    else
      live.data = text
    return
  }
  if (!(live instanceof Element))
    return
  patchAttributes(live, before as Element, after as Element)
  const children = [...live.childNodes]
  if (children.length === before.childNodes.length)
    patchNodes(live, children, [...before.childNodes], [...after.childNodes], null)
  else
    live.replaceChildren(...[...after.childNodes].map(node => node.cloneNode(true)))
}

/** Turns the nodes on the page into the new ones. Answers the nodes that the page has then. */
function patchNodes(parent: Node, live: ChildNode[], before: ChildNode[], after: ChildNode[], end: ChildNode | null): ChildNode[] {
  const result = after.map((next, index) => {
    const [old, was] = [live[index], before[index]]
    if (old && was && old.nodeName === next.nodeName && was.nodeName === next.nodeName) {
      patchNode(old, was, next)
      return old
    }
    const copy = next.cloneNode(true) as ChildNode
    if (old)
      old.replaceWith(copy)
    else
      parent.insertBefore(copy, end)
    return copy
  })
  for (const old of live.slice(after.length))
    old.remove()
  return result
}

const parts = new WeakMap<Element, Part[]>()

function update(element: Element, { html = [], isStreaming }: StreamingHtml): void {
  const fragments = typeof html === 'string' ? [html] : html
  let shown = parts.get(element) ?? []
  if (shown.some(({ live }) => live.some(node => node.parentNode !== element))) {
    element.replaceChildren()
    shown = []
  }
  const next: Part[] = []
  fragments.forEach((fragment, index) => {
    const old = shown[index]
    if (old?.html === fragment) {
      next.push(old)
      return
    }
    const rendered = parse(fragment)
    const end = shown.slice(index + 1).find(({ live }) => live.length > 0)?.live[0] ?? null
    const isNew = !old?.live.length
    if (isNew)
      rendered.forEach(node => element.insertBefore(node, end))
    const live = isNew ? rendered : patchNodes(element, old.live, old.rendered ?? parse(old.html), rendered, end)
    for (const node of isStreaming ? live.slice(old?.live.length ?? 0) : []) {
      if (node instanceof HTMLElement)
        node.classList.add('streaming-fade-in')
    }
    next.push({ html: fragment, rendered: isNew ? undefined : rendered, live })
  })
  for (const { live } of shown.slice(fragments.length)) {
    for (const node of live)
      node.remove()
  }
  parts.set(element, next)
}

/**
 * `v-streaming-html="{ html, isStreaming }"`: shows rendered markdown and changes only what differs, so that
 * selected text and folded blocks stay. It is the only one that writes the element's content.
 */
export const vStreamingHtml: Directive<HTMLElement, StreamingHtml> = {
  mounted: (element, { value }) => update(element, value),
  updated: (element, { value }) => update(element, value),
}
