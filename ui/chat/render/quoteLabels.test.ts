/*
 * Checks `quoteLabels` on whole flowcharts: each row pairs what a model wrote with the same lines
 * after labels are quoted and remarks dropped. A second group feeds long repetitions, where the
 * time taken matters more than the result.
 */
import { expect, it } from 'vitest'
import { quoteLabels } from './quoteLabels.ts'

// In the last row the first label has no end, so reading stops there and even `B[y (z)]` stays
// unquoted.
it.each([
  ['brackets within a label', 'A[fib(n-1)] & B(f(x) & g(y)) --> C{a[0] == b[1]}:::x', 'A["fib(n-1)"] & B("f(x) & g(y)") --> C{"a[0] == b[1]"}:::x'],
  ['single brackets', 'A[1) Open] --> B[x in [0, 1)]', 'A["1) Open"] --> B["x in [0, 1)"]'],
  ['shapes', 'A([Go (a)]) --> B[(Users (b))] --> C[/api/users] --> D[/In (c)/]', 'A(["Go (a)"]) --> B[("Users (b)")] --> C["/api/users"] --> D[/"In (c)"/]'],
  ['what only looks like a shape', 'A[(optional) Login (web)] --> B[(Users)]', 'A["(optional) Login (web)"] --> B[("Users")]'],
  ['quotes', 'A["Say "hi""] --> B["Yes" or "No"] --> C["a (b)"]', 'A["Say #quot;hi#quot;"] --> B["#quot;Yes#quot; or #quot;No#quot;"] --> C["a (b)"]'],
  ['links', 'A -->|a || b (c)| B[a || b] -- say "x" --> C -. d (e) .-> D', 'A -->|"a || b (c)"| B["a || b"] --"say #quot;x#quot;"--> C -."d (e)" .-> D'],
  ['parts', 'subgraph Web (new)\nsubgraph api [API (v2)]', 'subgraph "Web (new)"\nsubgraph api ["API (v2)"]'],
  ['remarks', 'A --> B[see // 1] // one\n# two\nB --> C;%% three', 'A --> B["see // 1"]\n\nB --> C;'],
  ['styles and clicks', 'style A fill:#fff // one\nclick A "https://a.example/b(c)"', 'style A fill:#fff\nclick A "https://a.example/b(c)"'],
  ['nodes without an end', 'A[User (web) --> B[x]\nA[x] B[y (z)]', 'A[User (web) --> B[x]\nA[x] B[y (z)]'],
])('reads %s', (_, written, quoted) => {
  // The title above the chart looks like a label, yet must come back unchanged, since reading
  // starts behind `graph TD`.
  expect(quoteLabels(`---\ntitle: A[f(x)]\n---\ngraph TD\n${written}`)).toBe(`---\ntitle: A[f(x)]\n---\ngraph TD\n${quoted}`)
})

// Patterns that search the rest of the text anew for each of the 10,000 repetitions would exceed
// the five seconds.
it.each(['a[[a]--', 'a(((', '-- ', '-->|a||', '"['])('copes with a model that repeats %s', { timeout: 5000 }, (part) => {
  expect(quoteLabels(`graph TD\n${part.repeat(10_000)}`)).toContain(part[0])
})
