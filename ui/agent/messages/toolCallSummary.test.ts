/*
 * Runs calls as different agents report them through summarizeToolCall and compares the English
 * sentence. The cases cover commands wrapped in shells, loops or brackets, edits told by arguments
 * or by diffs, and tools without a known sort.
 */
import { expect, it } from 'vitest'
import { summarizeToolCall } from './toolCallSummary.ts'

/**
 * The diff may be empty because the summary reads nothing but the path.
 */
const diff = (path: string) => ({ path, diff: '' })

// Several rows pin down an order of precedence. A title is used as the command only when the
// arguments hold none, as with "git -C /tmp diff --stat", where the path "/tmp" is ignored. Two
// diffs of the same file count as one, so the file is named instead of counted. One added and one
// deleted file share no verb and become "Edited 2 files". Pending and failed calls read "Edit",
// not "Edited".
it.each([
  ['Claude runs a program', { toolName: 'Bash', kind: 'execute', toolArgs: { command: 'cd packages/a && CI="1 2" pnpm vitest run' } }, 'Executed pnpm'],
  ['Codex looks for something', { toolName: 'execute', toolArgs: { command: ['bash', '-lc', 'rg -n "a && b" src'] } }, 'Used rg'],
  ['Gemini tells its command in the title only', { toolName: 'execute', kind: 'execute', title: 'git -C /tmp diff --stat', toolArgs: { path: '/tmp' } }, 'Executed git diff'],
  ['a loop after a remark', { toolName: 'Bash', kind: 'execute', toolArgs: { command: '# All; of them\nfor f in *.ts; do prettier "$f"; done' } }, 'Executed prettier'],
  ['a condition', { toolName: 'Bash', kind: 'execute', toolArgs: { command: 'if [ -f a ]; then cat a; fi' } }, 'Used cat'],
  ['a command in brackets', { toolName: 'Bash', kind: 'execute', toolArgs: { command: '(cd app && git status)' } }, 'Executed git status'],
  ['a remark alone', { toolName: 'Bash', kind: 'execute', toolArgs: { command: '# Nothing to do' } }, 'Executed command'],
  ['a command without a word', { toolName: 'execute' }, 'Executed command'],
  ['a file on Windows', { toolName: 'read', toolArgs: { filePath: 'C:\\work\\notes.txt' } }, 'Read notes.txt'],
  ['a file that is not named', { toolName: 'Read', toolArgs: null }, 'Read file'],
  ['an edit', { toolName: 'Edit', kind: 'edit', toolArgs: {}, diffs: [diff('/a/b.ts'), diff('/a/b.ts')] }, 'Edited b.ts'],
  ['an edit that waits for permission', { toolName: 'Edit', status: 'pending' as const, diffs: [diff('/a/b.ts')] }, 'Edit b.ts'],
  ['an edit that was refused', { toolName: 'Edit', status: 'failed' as const, diffs: [diff('/a/b.ts')] }, 'Edit b.ts'],
  ['new files', { toolName: 'edit', toolArgs: { changes: { a: { type: 'add' }, b: { type: 'Create' }, c: { type: 'new' } } } }, 'Created 3 files'],
  ['a new file and a deleted one', { toolName: 'edit', toolArgs: { changes: { a: { type: 'add' }, b: { type: 'delete' } } } }, 'Edited 2 files'],
  ['a tool that nobody knows', { toolName: 'web_fetch' }, 'Used Web Fetch Tool'],
  ['a tool that says so itself', { toolName: 'memory-tool' }, 'Used Memory Tool'],
  ['a tool without a name', { toolName: ' ' }, 'Used tool'],
])('says in a few words what a call did: %s', (_, call, summary) => {
  expect(summarizeToolCall(call)).toBe(summary)
})
