/** What has colours of its own for the ground of the page. */
const DRAWN = '.diagram, .shiki'

export const isPageDark = (): boolean => document.documentElement.classList.contains('dark')

/** Browsers copy the colours of the page along, and a text from a dark page would stand on black bars in a mail. So the selection has those of a light page until the page is drawn again. */
export function showInLight(selected: Node): void {
  const element = selected instanceof Element ? selected : selected.parentElement
  // The browser copies the classes of the element in which all that is selected stands.
  const around = (element?.closest('.prose') ?? element)?.parentElement
  if (!around || element?.closest(DRAWN))
    return
  const lend = (theme: 'light' | 'dark') => ({ classList }: Element) => {
    const added = [theme, 'bg-default', 'text-default'].filter(name => !classList.contains(name))
    classList.add(...added)
    requestAnimationFrame(() => classList.remove(...added))
  }
  lend('light')(around)
  around.querySelectorAll(DRAWN).forEach(lend('dark'))
}

/** For copies that say nothing of their ground, which is white in most mails: takes the pale colours out of code, and gives diagrams a dark ground. */
export function makeReadableOnWhite(content: Element): void {
  content.querySelectorAll<HTMLElement>('.shiki, .shiki span').forEach(part => part.style.removeProperty('color'))
  content.querySelectorAll<SVGElement>('.diagram > svg').forEach(diagram => diagram.style.backgroundColor ||= '#1c1e22')
}
