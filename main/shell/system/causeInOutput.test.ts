/*
 * Feeds whole outputs of failed programs to `causeInOutput` and checks which lines it picks.
 */
import { expect, it } from 'vitest'
import { causeInOutput } from './causeInOutput.ts'

// Each row holds a name, an output and a pattern for the cause. In the second, nine lines "at
// line" precede the error; they are not indented, so they do not count as stack, and the last five
// lines are four of them and the error, without its colour codes.
it.each([
  ['of npm, which ends with advice', 'npm warn old\nnpm error code E404\nnpm error 404\nnpm error 404 Not Found - GET https://packages.test/serfer\nnpm error 404\nnpm error 404 Note that you can also install from a\nnpm error 404 tarball, folder, http url, or git url.\nnpm error A complete log of this run can be found in: a.log\n', /^npm error code E404\nnpm error 404 Not Found/],
  ['at the end', `${'at line\n'.repeat(9)}\u001B[31mError: Key missing\u001B[39m\n`, /^(?:at line\n){4}Error: Key missing$/],
  ['before its stack', `Error: Key missing\n${'    at ModuleLoader.load (a.js:1)\n'.repeat(9)}`, /^Error: Key missing$/],
  ['of Node, which ends with its stack', 'Error: no settings, going on\n    at old.js:1\n/server.js:1\nthrow new Error(text)\n^\n\nError: EXA_KEY\nis missing\n    at server.js:1\n    at node:internal/main:33:47\n\nNode.js v26.15.1\n', /^Error: EXA_KEY\nis missing$/],
  ['of Node, which does not know the place', 'Uncaught:\nRangeError: too deep\n    at server.js:1\n\nNode.js v26.15.1\n', /^RangeError: too deep$/],
])('finds the cause %s', (_, output, cause) => {
  expect(causeInOutput(output)).toMatch(cause)
})
