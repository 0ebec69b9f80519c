import type { AnnotationSide, FileDiffMetadata, FileDiffOptions, SelectedLineRange } from '@pierre/diffs'
import type { DiffDisplaySettings } from './diffDisplaySettings.ts'
import { i18n, parseDiffFromFile, processFile, VirtualizedFileDiff, Virtualizer } from '@pierre/diffs'
import { getOrCreateWorkerPoolSingleton } from '@pierre/diffs/worker'
import { t } from '#ui/core/i18n/i18n.ts'

// The package is large: only this file imports it, and whoever shows a difference imports this file late.

export interface DiffSource {
  path: string
  /** A unified diff. Its runs of changes are shown as they are, also when both texts are known. */
  diff?: string
  /** With both texts the lines between the changes can be opened. */
  oldText?: string
  newText?: string
}

interface DiffView {
  container: HTMLElement
  source: DiffSource
  settings: DiffDisplaySettings
  isDark: boolean
  /** What stands below the selected lines. */
  annotation: HTMLElement
  /** The lines are drawn in several steps, and anew whenever the view changes. */
  onDrawn: () => void
  interactions: Pick<
    FileDiffOptions<undefined, undefined>,
    'enableLineSelection' | 'enableGutterUtility' | 'onGutterUtilityClick' | 'onLineClick' | 'onLineEnter' | 'onLineSelectionChange' | 'onLineSelectionEnd'
  >
}

const MAX_MARKED_LINE = 500
/** How many pixels above and below the visible part have their lines ready. */
const OVERSCROLL = 200
const LINES_AT_ONCE = 5
/** Room in pixels for what stands above and below a line. */
const MARGIN = 40
/** Lines of different heights are laid out ten times slower: so long a difference is never wrapped. */
const MAX_WRAPPED_LINES = 2000
/** A longer text stays without colours, which would block the page when they arrive. */
const MAX_COLOURED_LINES = 5000

/** Lines of one height need no grid beside their numbers; only an annotation between them does. */
const FLAT = { '--diff-code': 'flex', '--diff-column': 'block' }
const STYLES = `
  :host { --diffs-bg: var(--ui-bg); --diffs-bg-context: var(--ui-bg); --diffs-bg-separator: var(--ui-bg-muted); }
  /* The theme's thin bars do not reach in here. */
  [data-code] { overflow-x: auto; scrollbar-width: thin; }
  pre[data-overflow=scroll] {
    [data-code] { display: var(--diff-code, grid); }
    [data-gutter], [data-content] { display: var(--diff-column, grid); }
    [data-content] { flex: 1 0 auto; }
  }
  /* The themes' colours are too pale on the tint of a changed line, and more so where it is stronger. */
  [data-line] span {
    color: light-dark(
      oklch(from var(--diffs-token-light, var(--diffs-light)) min(l, var(--lightest-ink, 0.5)) c h),
      oklch(from var(--diffs-token-dark, var(--diffs-dark)) max(l, var(--darkest-ink, 0.76)) min(c, var(--richest-ink, 1)) h)
    );
  }
  [data-expand-button]:focus-visible { outline: 2px solid var(--ui-primary); outline-offset: -2px; }
  /* A screen has no pink that is both so light and so rich. */
  [data-diff-span] { --lightest-ink: 0.43; --darkest-ink: 0.86; --richest-ink: 0.1; }
`
const THEME = { dark: 'pierre-dark', light: 'pierre-light' }

/** A worker colours the lines. What it marks inside of changed lines is set for all differences at once. */
function workers(lineDiffType: DiffDisplaySettings['lineDiff']) {
  const options = { theme: THEME, lineDiffType, maxLineDiffLength: MAX_MARKED_LINE }
  const pool = getOrCreateWorkerPoolSingleton({
    poolOptions: { poolSize: 1, workerFactory: () => new Worker(new URL('@pierre/diffs/worker/worker.js', import.meta.url), { type: 'module' }) },
    highlighterOptions: options,
  })
  void pool.setRenderOptions(options)
  return pool
}

/** One for each list that scrolls: only the lines near its visible part stand on the page. */
const virtualizers = new WeakMap<Element | Document, Virtualizer>()

function virtualizerOf(container: Element): Virtualizer {
  const root = container.closest('.overflow-y-thin') ?? document
  let virtualizer = virtualizers.get(root)
  if (!virtualizer) {
    virtualizer = new Virtualizer({ overscrollSize: OVERSCROLL })
    virtualizer.setup(root as HTMLElement)
    virtualizers.set(root, virtualizer)
  }
  return virtualizer
}

/** The separators between the shown parts speak the program's language. */
function setTexts(): void {
  const counted = (count: number) => t('agentMode.diff.unmodifiedLines', { count: '#' }, count)
  i18n.set({ messages: {
    unmodifiedLines: `{count, plural, one {${counted(1)}} other {${counted(2)}}}`,
    unknownUnmodifiedLines: t('agentMode.diff.linesBetween'),
    expandAll: t('agentMode.diff.expandAll'),
    noNewlineAtEndOfFile: t('agentMode.diff.noLastLineBreak'),
  } })
}

/** The package draws the buttons that open hidden lines without names, and only for the mouse. */
function nameExpandButtons({ shadowRoot, parentElement }: HTMLElement): void {
  for (const button of shadowRoot?.querySelectorAll<HTMLElement>('[data-expand-button]:not([title])') ?? []) {
    // "Up" is the upper end of the hidden lines, which open downwards from there, as the arrow shows.
    const [end, action] = 'expandUp' in button.dataset
      ? ['up', 'expandDown']
      : 'expandDown' in button.dataset
        ? ['down', 'expandUp']
        : ['all-button', 'expandAll']
    const hidden = button.parentElement?.querySelector('[data-unmodified-lines]')?.textContent
    button.title = button.ariaLabel = [t(`agentMode.diff.${action}`), hidden].filter(Boolean).join(' — ')
    button.tabIndex = 0
    button.addEventListener('keydown', (event) => {
      if (event.key !== 'Enter' && event.key !== ' ')
        return
      event.preventDefault()
      const place = button.closest<HTMLElement>('[data-expand-index]')?.dataset.expandIndex
      button.click()
      // The button is drawn anew or has nothing left to open, so the focus moves to the next one.
      requestAnimationFrame(() => {
        const found = shadowRoot!.querySelectorAll<HTMLElement>(`[data-expand-index="${place}"] [data-expand-button]`)
        const buttons = [...found].filter(next => next.checkVisibility())
        const next = buttons.find(button => button.matches(`[data-expand-${end}]`)) ?? buttons[0] ?? parentElement
        next?.focus()
      })
    })
  }
}

/** A longer search for what two texts share would block the page. The package passes this option on, though its types do not name it. */
const SEARCH: object = { timeout: 1000 }

/** Nothing when there is no change of lines to show. Throws when the search takes too long. */
export function readFileDiff({ path, diff = '', oldText, newText }: DiffSource): FileDiffMetadata | undefined {
  const oldFile = oldText === undefined ? undefined : { name: path, contents: oldText }
  const newFile = newText === undefined ? undefined : { name: path, contents: newText }
  const read = /^@@ /m.test(diff) ? processFile(diff, { oldFile, newFile }) : oldFile && newFile ? parseDiffFromFile(oldFile, newFile, SEARCH) : undefined
  return read?.hunks.length ? { ...read, name: path } : undefined
}

/** The lines of each run of changes, as they are numbered on one side. */
function changedLines({ hunks }: FileDiffMetadata, side: AnnotationSide): { start: number, end: number }[] {
  return hunks.flatMap(hunk => hunk.hunkContent.flatMap((content) => {
    if (content.type !== 'change')
      return []
    const start = side === 'additions'
      ? hunk.additionStart + content.additionLineIndex - hunk.additionLineIndex
      : hunk.deletionStart + content.deletionLineIndex - hunk.deletionLineIndex
    return [{ start, end: start + content[side] }]
  }))
}

/** Which run of changed lines a line belongs to, counted from 0 as git does without lines around them. */
export function changeIndexAt(fileDiff: FileDiffMetadata, side: AnnotationSide, lineNumber: number): number {
  return changedLines(fileDiff, side).findIndex(({ start, end }) => lineNumber >= start && lineNumber < end)
}

/** All lines of the run of changes after the selected ones, or before them; nothing where there is none. */
export function findNextChange(fileDiff: FileDiffMetadata, selected: SelectedLineRange | null, step: 1 | -1): SelectedLineRange | undefined {
  const sides = (['deletions', 'additions'] as const).map(side => ({ side, runs: changedLines(fileDiff, side) }))
  const current = selected ? changeIndexAt(fileDiff, selected.side ?? 'additions', selected.start) : step > 0 ? -1 : sides[0]!.runs.length
  const [first, last = first] = sides.flatMap(({ side, runs }) => {
    const run = runs[current + step]
    return run && run.end > run.start ? [{ side, ...run }] : []
  })
  return first && { start: first.start, side: first.side, end: last!.end - 1, endSide: last!.side }
}

/** The text of the selected lines. Where removed and added ones are among them, each has its sign. */
export function linesOf(
  { hunks, deletionLines, additionLines }: FileDiffMetadata,
  { start, end, side = 'additions', endSide = side }: SelectedLineRange,
): string[] {
  const rows: { text: string, sign: string, deletions?: number, additions?: number }[] = []
  let [deletions, additions] = [0, 0]
  const changes = hunks.flatMap(hunk => hunk.hunkContent.filter(content => content.type === 'change'))
  for (const change of [...changes, undefined]) {
    while (additions < (change?.additionLineIndex ?? additionLines.length))
      rows.push({ text: additionLines[additions]!, sign: ' ', deletions: deletions++, additions: additions++ })
    for (let count = change?.deletions ?? 0; count > 0; count--)
      rows.push({ text: deletionLines[deletions]!, sign: '-', deletions: deletions++ })
    for (let count = change?.additions ?? 0; count > 0; count--)
      rows.push({ text: additionLines[additions]!, sign: '+', additions: additions++ })
  }
  const findRow = (side: AnnotationSide, number: number) => {
    const [first, index] = side === 'additions' ? ['additionStart', 'additionLineIndex'] as const : ['deletionStart', 'deletionLineIndex'] as const
    const hunk = hunks.findLast(hunk => hunk[first] <= number) ?? hunks[0]!
    return rows.findIndex(row => row[side] === number - hunk[first] + hunk[index])
  }
  const [from, to] = [findRow(side, start), findRow(endSide, end)].sort((a, b) => a - b)
  return rows
    .slice(from, to! + 1)
    .flatMap(row => side !== endSide ? [row.sign + row.text] : row[side] === undefined ? [] : [row.text])
    .map(line => line.replace(/\r?\n$/, ''))
}

function optionsOf(
  { settings, isDark, annotation, interactions, onDrawn }: DiffView,
  { unifiedLineCount }: FileDiffMetadata,
): FileDiffOptions<undefined, undefined> {
  return {
    theme: THEME,
    themeType: isDark ? 'dark' : 'light',
    diffStyle: settings.viewMode,
    diffIndicators: settings.indicators,
    lineDiffType: settings.lineDiff,
    maxLineDiffLength: MAX_MARKED_LINE,
    tokenizeMaxLength: MAX_COLOURED_LINES,
    expansionLineCount: 20,
    overflow: settings.wrap && unifiedLineCount <= MAX_WRAPPED_LINES ? 'wrap' : 'scroll',
    disableBackground: !settings.backgrounds,
    disableLineNumbers: !settings.lineNumbers,
    disableFileHeader: true,
    hunkSeparators: 'line-info-basic',
    unsafeCSS: STYLES,
    renderAnnotation: () => annotation,
    onPostRender(container) {
      nameExpandButtons(container)
      onDrawn()
    },
    ...interactions,
  }
}

/** Shows a difference. The answer changes the view afterwards; nothing when there is none to show. */
export function showDiff(view: DiffView) {
  const fileDiff = readFileDiff(view.source)
  if (!fileDiff)
    return undefined
  setTexts()
  const shown = new VirtualizedFileDiff(
    optionsOf(view, fileDiff),
    virtualizerOf(view.container),
    { hunkLineCount: LINES_AT_ONCE },
    workers(view.settings.lineDiff),
  )
  const setFlat = (isFlat: boolean) => Object.entries(FLAT).forEach(([name, value]) => view.container.style.setProperty(name, isFlat ? value : null))
  setFlat(true)
  shown.render({ fileDiff, containerWrapper: view.container })
  return {
    fileDiff,
    update(settings: DiffDisplaySettings, isDark: boolean): void {
      workers(settings.lineDiff)
      shown.setOptions(optionsOf({ ...view, settings, isDark }, fileDiff))
      shown.rerender()
    },
    /** The chosen lines, with the annotation below them. */
    select(range: SelectedLineRange | null): void {
      setFlat(!range)
      shown.setSelectedLines(range)
      shown.setLineAnnotations(range ? [{ side: range.endSide ?? range.side ?? 'additions', lineNumber: Math.max(range.start, range.end) }] : [])
      shown.rerender()
    },
    linesOf: (range: SelectedLineRange) => linesOf(fileDiff, range),
    /** Brings a line into sight, if it is not there. */
    scrollTo({ end, endSide }: SelectedLineRange): void {
      const list = view.container.closest('.overflow-y-thin')
      const position = shown.getLinePosition(end, endSide)
      if (!list || !position)
        return
      const top = view.container.getBoundingClientRect().top - list.getBoundingClientRect().top + position.top
      if (top < MARGIN || top > list.clientHeight - 2 * MARGIN)
        list.scrollTop += top - list.clientHeight / 2
    },
    end: () => shown.cleanUp(),
  }
}
