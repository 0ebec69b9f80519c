/*
 * Builds the HTML tree elements around a block of code: the top bar with language, file name and
 * buttons, and the bar that stands in for hidden code. Nothing here reacts to clicks; the elements
 * carry classes, labels and data attributes. Both exported bars are put together from the same
 * small builders, and their wording is fetched at the time of the call.
 */
import type { Element, ElementContent, Properties } from 'hast'
import { codeLanguageDisplayName } from './codeLanguageNames.ts'
import { fileNameIn } from './codeMeta.ts'
import { renderingText } from './renderingTexts.ts'

/**
 * Children given as strings become text nodes, so callers can mix words and elements.
 */
export function element(tagName: string, properties: Properties, ...children: (ElementContent | string)[]): Element {
  return {
    type: 'element',
    tagName,
    properties,
    children: children.map(child => typeof child === 'string' ? { type: 'text', value: child } : child),
  }
}

/**
 * Hidden from screen readers, as the button around it has words of its own.
 */
function icon(className: string, path: string): Element {
  return element('svg', {
    className: ['code-icon', className],
    viewBox: '0 0 24 24',
    fill: 'none',
    stroke: 'currentColor',
    strokeWidth: '2',
    strokeLinecap: 'round',
    strokeLinejoin: 'round',
    ariaHidden: 'true',
  }, element('path', { d: path }))
}

const CHEVRON = 'M6 15l6-6 6 6'
const BRACKETS = 'M8 7l-5 5 5 5M16 7l5 5-5 5'
const CHECK = 'M5 12l5 5L20 7'
const SHEETS = 'M9 9h11v11H9zM15 5V4H4v11h1'

/**
 * Holds both icons at once, the check and the sheets; the classes "copied" and "copy" tell them
 * apart.
 */
function buildCodeCopyButton(): Element {
  const label = renderingText('copyCode')
  return element(
    'button',
    { type: 'button', className: ['copy-code-button'], ariaLabel: label, title: label, dataHint: label },
    icon('copied', CHECK),
    icon('copy', SHEETS),
  )
}

/**
 * Starts as expanded because it sits inside the block and is hidden along with it. The button of
 * the collapsed bar starts with "false" for the same reason.
 */
function buildCodeCollapseToggle(): Element {
  const label = renderingText('toggleCode')
  return element(
    'button',
    { type: 'button', className: ['toggle-code-button'], ariaExpanded: 'true', ariaLabel: label, title: label, dataHint: label },
    icon('chevron', CHEVRON),
  )
}

/**
 * Gives a list so that callers can spread it: without a name, nothing is added. The fixed
 * direction keeps slashes and dots in order on a right-to-left page.
 */
function fileNameOf(meta = ''): Element[] {
  const name = fileNameIn(meta)
  return name ? [element('span', { className: ['code-file-name'], dir: 'ltr' }, name)] : []
}

/** What stands for a block while its code is hidden. */
export function buildCodeCollapsedBar(language: string, isVisible: boolean, meta?: string): Element {
  const label = language ? renderingText('showLanguageCode', { language: codeLanguageDisplayName(language) }) : renderingText('showCode')
  // The bar is built in either case and merely hidden while the code shows, so opening and closing
  // can be done by changing styles.
  return element('div', { className: ['vorn-code-collapsed-bar'], dataCollapsedBar: '1', style: isVisible ? 'display: flex;' : 'display: none;' }, element(
    'button',
    { type: 'button', className: ['vorn-code-collapsed-button'], ariaExpanded: 'false', dataHint: `${label} ${renderingText('copyOnAltClick')}` },
    icon('brackets', BRACKETS),
    element('span', { className: ['vorn-code-collapsed-label'] }, label),
    ...fileNameOf(meta),
  ))
}

/**
 * Shows the language as it was passed, without the display name that the collapsed bar uses. An
 * empty one leaves an empty, stretching element before the buttons.
 */
export function buildCodeTopBar(language: string, meta?: string): Element {
  return element(
    'div',
    { className: ['shiki-pre-topbar'] },
    element('div', { className: ['font-medium', 'flex-1'] }, language),
    ...fileNameOf(meta),
    element('div', { className: ['shiki-pre-topbar-actions'] }, buildCodeCollapseToggle(), buildCodeCopyButton()),
  )
}
