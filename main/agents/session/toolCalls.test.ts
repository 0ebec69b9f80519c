/*
 * Feeds raw agent updates to `createToolCalls` and checks the merged call that comes back. The
 * state of a call builds up inside one instance, so each test makes its own and the order of
 * updates within it matters. The first table replays whole sequences for one call; the later tests
 * each take up one rule, such as how open calls end, how reused ids are told apart, how a tool
 * gets its name, and how diffs are placed, chosen and cut.
 */
import { expect, it } from 'vitest'
import { createToolCalls } from './toolCalls.ts'

const path = '/project/notes.txt'
/**
 * Both whole-file edits in the table must come out as this text, although one sends its texts
 * without a last line break. The missing break must neither show as a change nor leave a marker
 * line.
 */
const diff = `--- ${path}\n+++ ${path}\n@@ -1,3 +1,3 @@\n one\n-two\n+2\n three\n`
const wholeEdit = [{ type: 'diff', path, oldText: 'one\ntwo\nthree\n', newText: 'one\n2\nthree\n' }]
/**
 * The text sits two levels deep, as `content.text` within each item, which is where the output is
 * looked for.
 */
const says = (text: string) => [{ type: 'content', content: { type: 'text', text } }]

// The updates that real agents send for one call. Their last update leaves out what earlier ones have told.
it.each([
  {
    agent: 'Claude, whose last word on an edit has no diff',
    updates: [
      { toolCallId: 'toolu_01m', name: 'Edit', rawInput: {}, status: 'pending', title: 'Edit', kind: 'edit', content: [], _meta: { claudeCode: { toolName: 'Edit' } } },
      { toolCallId: 'toolu_01m', rawInput: { file_path: path }, title: 'Edit notes.txt', content: [{ type: 'diff', path, oldText: 'two', newText: '2' }] },
      { toolCallId: 'toolu_01m', content: [{ type: 'diff', path, oldText: 'one\ntwo\nthree', newText: 'one\n2\nthree' }] },
      { toolCallId: 'toolu_01m', status: 'completed', rawOutput: 'The file has been updated.' },
    ],
    call: { toolId: 'toolu_01m', toolName: 'Edit', title: 'Edit notes.txt', kind: 'edit', toolArgs: { file_path: path }, status: 'completed', diffs: [{ path, diff }], output: 'The file has been updated.' },
  },
  {
    agent: 'Codex, which tells the output in pieces',
    updates: [
      { toolCallId: 'call_h9', kind: 'execute', title: 'echo hi', status: 'in_progress', content: [{ type: 'terminal', terminalId: 'call_h9' }], rawInput: { command: 'echo hi' } },
      { toolCallId: 'call_h9', _meta: { terminal_output_delta: { data: 'h' } } },
      { toolCallId: 'call_h9', _meta: { terminal_output_delta: { data: '\n' } } },
      { toolCallId: 'call_h9', name: 'exec_command', status: 'completed', rawOutput: { exit_code: 0 }, _meta: { terminal_output_delta: { data: 'i\n' } } },
    ],
    call: { toolId: 'call_h9', toolName: 'execute', title: 'echo hi', kind: 'execute', toolArgs: { command: 'echo hi' }, status: 'completed', output: 'h\ni\n' },
  },
  {
    agent: 'Gemini, which describes a command before it runs and has no input',
    updates: [
      { toolCallId: 'run_shell_command__1', status: 'pending', title: 'echo hi', content: says('[current working directory /project]'), locations: [{ path: '/project' }], kind: 'execute' },
      { toolCallId: 'run_shell_command__1', status: 'completed', title: 'echo hi', content: says('hi'), locations: [], kind: 'execute' },
    ],
    call: { toolId: 'run_shell_command__1', toolName: 'execute', title: 'echo hi', kind: 'execute', toolArgs: { path: '/project' }, status: 'completed', output: 'hi' },
  },
  {
    agent: 'Qwen, whose raw output may be empty',
    updates: [
      { toolCallId: 'call_Zr', status: 'pending', title: 'ReadFile', content: [], kind: 'read', rawInput: {}, _meta: { toolName: 'read_file' } },
      { toolCallId: 'call_Zr', status: 'in_progress', title: 'ReadFile: notes.txt', content: [], kind: 'read', rawInput: { file_path: path } },
      { toolCallId: 'call_Zr', status: 'completed', content: says('one\n'), rawOutput: '' },
    ],
    call: { toolId: 'call_Zr', toolName: 'read', title: 'ReadFile: notes.txt', kind: 'read', toolArgs: { file_path: path }, status: 'completed', output: 'one\n' },
  },
  {
    agent: 'OpenCode, which ends an edit with less of the file than it began with',
    updates: [
      { toolCallId: 'call_m2', title: 'edit', kind: 'edit', status: 'pending', locations: [], rawInput: {} },
      { toolCallId: 'call_m2', title: path, kind: 'edit', status: 'pending', content: wholeEdit },
      { toolCallId: 'call_m2', status: 'in_progress', kind: 'edit', title: 'edit', rawInput: { filePath: path } },
      { toolCallId: 'call_m2', status: 'completed', title: 'notes.txt', content: [...says('Edit applied.'), { type: 'diff', path, oldText: 'two', newText: '2' }], rawOutput: { output: 'Edit applied.' } },
    ],
    call: { toolId: 'call_m2', toolName: 'edit', title: 'notes.txt', kind: 'edit', toolArgs: { filePath: path }, status: 'completed', diffs: [{ path, diff }], output: 'Edit applied.' },
  },
])('keeps a call of $agent', ({ updates, call }) => {
  const calls = createToolCalls()
  // Only the result of the last update is compared, so whatever that update leaves out must have
  // been kept from earlier ones. Output pieces are appended: "h", "\n" and "i\n" give "h\ni\n". A
  // last diff with fewer surrounding lines but the same changed lines does not replace the fuller
  // one.
  expect(updates.map(calls.update).at(-1)).toEqual(call)
  // A call that has completed is no longer open, so ending the turn must not report it again.
  expect(calls.endOpenCalls()).toEqual([])
})

// A call that is still pending never ran and fails either way. One that is executing counts as
// completed only when the turn ended well.
it.each([
  [true, ['failed', 'completed']],
  [false, ['failed', 'failed']],
])('lets commands go on after a turn that ended well (%s)', (isTurnDone, statuses) => {
  const calls = createToolCalls()
  calls.update({ toolCallId: 'asked', status: 'pending' })
  calls.update({ toolCallId: 'server', status: 'in_progress' })
  // The calls come back in the order in which they were first told, so the statuses are listed as
  // "asked", then "server".
  expect(calls.endOpenCalls(isTurnDone)).toMatchObject(statuses.map(status => ({ status, ...status === 'completed' && { isLeftRunning: true } })))
})

it('knows a command that Qwen runs in the background', () => {
  const calls = createToolCalls()
  // The flag also serves as the id, so the first two updates belong to one call and the third to
  // another. The mark appears only once a background call has completed, not while it is pending.
  const update = (status: string, isBackground: boolean) => calls.update({ toolCallId: String(isBackground), status, rawInput: { command: 'serve', is_background: isBackground } }).isLeftRunning
  expect([update('pending', true), update('completed', true), update('completed', false)]).toEqual([undefined, true, undefined])
})

it.each([
  ['a command in the background', 'Bash', { stdout: '', backgroundTaskId: 'b1' }, true],
  ['a wake-up call', 'ScheduleWakeup', { scheduledFor: 1 }, true],
  ['a command that has ended', 'Bash', { stdout: 'hi' }, undefined],
])('tells whether Claude may go on by itself after %s', (_, toolName, toolResponse, mayGoOn) => {
  const calls = createToolCalls()
  // The tool's response comes in an update before the one that completes the call. The second
  // update has no response, so `mayGoOn` can be true there only if it was remembered.
  calls.update({ toolCallId: 'a', _meta: { claudeCode: { toolName, toolResponse } } })
  expect(calls.update({ toolCallId: 'a', status: 'completed', _meta: { claudeCode: { toolName } } }).mayGoOn).toBe(mayGoOn)
})

it('keeps calls apart that a model server names alike', () => {
  const calls = createToolCalls()
  const edit = (title: string) => [
    calls.update({ sessionUpdate: 'tool_call', toolCallId: 'call_0', title, status: 'pending' }),
    calls.update({ sessionUpdate: 'tool_call_update', toolCallId: 'call_0', status: 'completed' }),
  ]
  // The first edit has completed when the second announces "call_0" again, so the second gets an
  // id of its own, "call_0-1" as one call is kept by then. Its completing update still says
  // "call_0" and must be led to the new id.
  const [[, first], [second, done]] = [edit('a.txt'), edit('b.txt')] as const
  expect(first).toMatchObject({ toolId: 'call_0', title: 'a.txt' })
  expect(second!.toolId).not.toBe('call_0')
  // The completing update has no title, so "b.txt" shows that it was merged into the second call
  // and not the first.
  expect(done).toMatchObject({ toolId: second!.toolId, title: 'b.txt', status: 'completed' })
})

it('names a call by its id only when nothing else does', () => {
  const calls = createToolCalls()
  // The kind "other" says nothing, so the name comes from the part of the id before the hyphen,
  // with its underscore turned into a space.
  expect(calls.update({ toolCallId: 'read_file-12', kind: 'other' }).toolName).toBe('read file')
  // The same call gets a better name as soon as an update brings a telling kind; the name from the
  // id is not held on to.
  expect(calls.update({ toolCallId: 'read_file-12', kind: 'read' }).toolName).toBe('read')
  expect(calls.update({ toolCallId: 'a', toolName: 'mcp__bug-tracker__close_bug' }).toolName).toBe('close bug')
})

it.each([
  ['at the lines that the agent names', [{ oldStart: 43, newStart: 45 }], '@@ -43,3 +45,4 @@\n a\n-b\n+B\n c\n+d\n'],
  ['from the first line where it names other parts', [{ oldStart: 43, newStart: 45 }, { oldStart: 90, newStart: 93 }], '@@ -1,3 +1,4 @@\n a\n-b\n+B\n c\n+d\n'],
])('shows a part of a file %s', (_, structuredPatch, hunk) => {
  // The old text ends at "c" without a line break while the new one goes on after it. "c" must
  // still count as unchanged, which leaves three old lines and four new ones in the hunk header.
  const edit = { type: 'diff', path, oldText: 'a\nb\nc', newText: 'a\nB\nc\nd' }
  const { diffs } = createToolCalls().update({ toolCallId: 'a', content: [edit], _meta: { claudeCode: { toolName: 'Edit', toolResponse: { structuredPatch } } } })
  expect(diffs).toEqual([{ path, diff: expect.stringContaining(hunk) }])
})

it('shows the whole change of an agent that ends with the replaced words alone', () => {
  const metadata = { diff: `Index: ${path}\n===================================================================\n--- ${path}\n+++ ${path}\n@@ -7,2 +7,2 @@\n-old\n+new\n kept\n@@ -90,1 +90,1 @@\n-old\n+new\n` }
  // The content holds a single replacement, but the patch in the metadata has two hunks and covers
  // one file, so the patch is shown instead.
  const { diffs } = createToolCalls().update({ toolCallId: 'a', status: 'completed', content: [{ type: 'diff', path, oldText: 'old', newText: 'new' }], rawOutput: { output: 'Edit applied.', metadata } })
  // The patch is written anew with file headers only, which drops the "Index" line and the row of
  // equals signs.
  expect(diffs).toEqual([{ path, diff: `--- ${path}\n+++ ${path}\n@@ -7,2 +7,2 @@\n-old\n+new\n kept\n@@ -90,1 +90,1 @@\n-old\n+new\n` }])
})

it('shows that the last line now ends', () => {
  // The texts differ in nothing but the last line break. Such breaks are otherwise ignored, and
  // ignoring this one would leave an empty diff.
  const { diffs } = createToolCalls().update({ toolCallId: 'a', content: [{ type: 'diff', path, oldText: 'a\nb', newText: 'a\nb\n' }] })
  expect(diffs![0]!.diff).toContain('-b\n+b\n')
})

it.each([
  ['a long new file', '', 1000, '@@ -0,0 +1,400 @@\n+new 0\n', 600, { additions: 1000, deletions: 0 }],
  // Comparing these texts in full would take seconds.
  ['two texts that share nearly nothing', `a\n${'old\n'.repeat(20_000)}`, 20_000, '@@ -1,400 +1,1 @@\n a\n-old\n', 39_601, { additions: 20_000, deletions: 20_000 }],
])('keeps the beginning of the diff of %s', (_, oldText, length, beginning, omittedLines, lineCounts) => {
  // Puts the first two characters of the old text in front, so the second case shares the line "a"
  // and the first shares nothing.
  const newText = `${oldText.slice(0, 2)}${Array.from({ length }, (_, index) => `new ${index}\n`).join('')}`
  const [diff] = createToolCalls().update({ toolCallId: 'a', content: [{ type: 'diff', path, oldText, newText }] }).diffs!
  expect(diff!.diff).toContain(beginning)
  // A diff keeps 400 lines. The second case has 1 + 20,000 + 20,000 = 40,001, so 39,601 are
  // omitted, and its header counts the kept lines alone: "a" and 399 deletions make 400 old lines
  // and 1 new. `lineCounts` still covers the whole change.
  expect(diff).toMatchObject({ omittedLines, lineCounts })
})
