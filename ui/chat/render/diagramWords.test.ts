/*
 * Compares whole rewritten diagrams with the expected text, and sets a time limit for lines with
 * long repeats.
 */
import { expect, it } from 'vitest'
import { keepWords, markWords } from './diagramWords.ts'

// The icon's line is emptied but its line break stays. `id(Text)` has no blank before its bracket,
// so it is not quoted.
it.each([
  ['brackets in a mind map', 'mindmap\n  root ((Plan))\n    Costs "net" (2 million)\n    ::icon(fa fa-book)\n    id(Text)', 'mindmap\n  root ((Plan))\n    ("Costs #quot;net#quot; (2 million)")\n\n    id(Text)'],
  ['names beside and in place of icons', 'graph LR\n  A[fa:fa-user Login] --> B(fab:fa-github)', 'graph LR\n  A[Login] --> B(github)'],
])('keeps %s', (_, written, kept) => {
  expect(keepWords(written)).toBe(kept)
})

// In the messages only the semicolon of `5;` is replaced, because `#lt;` and `#59;` are codes by
// then.
it.each([
  ['messages', 'sequenceDiagram\n  A->>B: x &lt; 5; y &gt; 3 #59;\n', 'sequenceDiagram\n  A->>B: x #lt; 5#59; y #gt; 3 #59;\n'],
  ['times', 'timeline\n  09:30 : Tea', 'timeline\n  09#58;30 : Tea'],
  ['a chart', 'xychart-beta\n  title Umsatz (€)\n  x-axis [Jan, "Feb, 2", Mär]\n  y-axis Umsatz in € 0 --> 100\n  bar [1, 2, 3]', 'xychart-beta\n  title "Umsatz (€)"\n  x-axis  ["Jan", "Feb, 2", "Mär"]\n  y-axis "Umsatz in €" 0 --> 100\n  bar [1, 2, 3]'],
  ['a flowchart', 'graph LR\n  A[f(x)]', 'graph LR\n  A["f(x)"]'],
])('marks the words of %s', (_, written, marked) => {
  expect(markWords(written)).toBe(marked)
})

it.each(['x-axis 1', 'x-axis a ', 'x-axis ["'])('copes with a model that repeats "%s"', { timeout: 5000 }, (line) => {
  // Time is the real test: the line asks only for the "x", which a slow pattern would return as
  // well.
  expect(markWords(`xychart\n${line}${line.slice(-1).repeat(50_000)}`)).toContain(line[0])
})
