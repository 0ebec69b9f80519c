import type { Element } from 'hast'

/** Trees from different tools keep classes as a list or as one text. */
export function classesOf({ properties }: Element): string[] {
  const classes = properties.className ?? properties.class
  if (Array.isArray(classes))
    return classes.map(String)
  return typeof classes === 'string' ? classes.split(/\s+/).filter(Boolean) : []
}

export const hasClass = (element: Element, name: string): boolean => classesOf(element).includes(name)

export function addClass(element: Element, name: string): void {
  if (!hasClass(element, name))
    element.properties.className = [...classesOf(element), name]
}
