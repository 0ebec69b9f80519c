import type { Schema } from 'hast-util-sanitize'
import { defaultSchema } from 'rehype-sanitize'

/** Colours alone: whatever else paints may be fetched, and can be written in many ways. */
const paint = /^\s*(?:#[\da-f]+|[a-z]+|(?:rgb|hsl)a?\([\d\s.,%/+-]*\))\s*$/i
const lines: (string | [string, RegExp])[] = [['stroke', paint], ['fill', paint], 'strokeLinecap', 'strokeLinejoin', 'strokeWidth']

/** Classes of our own blocks. Any other would lend a reply the look, and the place, of the program's own controls. */
const ownClass: [string, RegExp] = ['className', /^(?:vorn-code-container|mermaid|(?:collapsing-tag|tool-call)[a-z-]*)$/]

/** Both only offer other addresses for a picture. */
const PICTURE_CHOICES = ['picture', 'source']

/** What may stay of the markup in a text that a model, a web page or a file brought. */
export const MARKDOWN_SANITIZE_SCHEMA: Schema = {
  ...defaultSchema,
  tagNames: [...(defaultSchema.tagNames ?? []).filter(name => !PICTURE_CHOICES.includes(name)), 'u', 'button', 'fieldset', 'legend', 'svg', 'g', 'path'],
  attributes: {
    ...defaultSchema.attributes,
    code: [['className', 'math-inline', 'math-display', 'file-link', /^language-./], 'title', 'data*'],
    div: [ownClass, 'id', 'data*'],
    pre: [ownClass, 'tabIndex', 'data*'],
    details: [ownClass],
    summary: [ownClass],
    span: [ownClass],
    fieldset: [ownClass],
    legend: [ownClass],
    img: ['src', 'alt'],
    li: [...defaultSchema.attributes?.li ?? [], 'value'],
    a: ['href', 'target', 'rel', 'title', 'dataUrl', 'dataCited', ['className', 'source-citation']],
    button: [ownClass, 'type', 'ariaExpanded', 'ariaControls', 'id', 'tabIndex'],
    svg: ['xmlns', 'ariaHidden', 'role', ownClass, 'width', 'height', 'viewBox', ...lines],
    g: lines,
    path: ['d', ...lines],
  },
}
