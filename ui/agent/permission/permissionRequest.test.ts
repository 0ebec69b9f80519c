/*
 * Checks how a request for a permission turns into texts, buttons and keys. Nearly all cases start
 * from one complete request and replace some of its fields, then compare plain return values, so
 * no component is mounted. The last table feeds bare key events to `permissionKeys` instead.
 */
import { describe, expect, it } from 'vitest'
import { permissionChoices, permissionKeys, readPermissionRequest } from './permissionRequest.ts'

const once = { optionId: 'a', name: 'Yes', kind: 'allow_once' }
const always = { optionId: 'b', name: 'Yes, and do not ask again', kind: 'allow_always' }
/**
 * Of the same kind as `always`, so that only the names tell the two apart.
 */
const edits = { optionId: 'c', name: 'Yes, for all edits', kind: 'allow_always' }
const no = { optionId: 'd', name: 'No', kind: 'reject_once' }
/**
 * The options stand in another order than the buttons do, so a missing sort would show. `changes`
 * comes last and replaces whole fields.
 */
const request = (changes: object) => ({ sessionId: 's', requestId: '0', toolCallId: 'call', title: 'Remove the build', options: [once, always, no], ...changes })

describe('a request for a permission', () => {
  it('shows the whole command, why it is wanted, and all else that is not about the agent itself', () => {
    const { summary, reason, details } = readPermissionRequest(request({
      rawInput: { command: ['bash', '-lc', 'rm -rf build_dir'], justification: 'It is old.', timeout: 5, proposed_execpolicy_amendment: ['rm'], available_decisions: ['x'], env: {} },
    }))
    // The shell's own words are gone from the summary and both keys about the agent's decisions
    // are left out, yet the empty `env` stays.
    expect([summary, reason, details.map(({ label, text }) => [label, text])]).toEqual(['rm -rf build_dir', 'It is old.', [['Timeout', '5'], ['Env', '{}']]])
  })

  it('shows the program, too, where it is no shell', () => {
    // An option `-c` is not enough for a shell call: the first word must name a shell and there
    // must be exactly three words.
    expect(readPermissionRequest(request({ rawInput: { command: ['git', '-c', 'ls', 'push', '--force'] } })).summary).toBe('git -c ls push --force')
  })

  it('says nothing twice when all there is is a title', () => {
    expect(readPermissionRequest(request({ rawInput: 'rm' }))).toEqual({ summary: 'Remove the build', reason: '', details: [] })
  })

  it.each([
    ['Edit files', ['prices.py', 'src/lines.ts'], 'Edit files: prices.py, src/lines.ts'],
    ['Edit lines.ts', ['src/lines.ts'], 'Edit lines.ts'],
  ])('names the files that are to be changed: %s', (title, files, summary) => {
    // Only the last part of a path is looked for in the title, so `Edit lines.ts` already names
    // `src/lines.ts`.
    expect(readPermissionRequest(request({ title }), files)).toMatchObject({ summary, reason: '' })
  })

  it.each([
    ['one of each kind, saying what is allowed for good', {}, [['Deny', 'ShiftEscape'], [always.name, 'ModEnter'], ['Allow Once', 'Enter']]],
    ['two of a kind, told apart by their names', { options: [always, edits, once, no] }, [['Deny', 'ShiftEscape'], [always.name, 'ModEnter'], [edits.name, undefined], ['Allow Once', 'Enter']]],
  ])('offers its answers: %s', (_, changes, buttons) => {
    // Of two options of a kind, the one that comes first in the request gets the keys: `always`
    // has ModEnter, `edits` none.
    expect(permissionChoices(request(changes)).map(({ label, keys }) => [label, keys])).toEqual(buttons)
  })

  it.each([
    [{ key: 'Enter' }, 'Enter', 'Enter'],
    [{ key: 'Enter', shiftKey: true }, undefined, undefined],
    [{ key: 'Enter', ctrlKey: true }, 'ModEnter', undefined],
    [{ key: 'Enter', metaKey: true }, undefined, 'ModEnter'],
    [{ key: 'Enter', repeat: true }, undefined, undefined],
    // An input method takes Enter for itself.
    [{ key: 'Enter', isComposing: true }, undefined, undefined],
    [{ key: 'Escape' }, undefined, undefined],
    [{ key: 'Escape', shiftKey: true }, 'ShiftEscape', 'ShiftEscape'],
  ])('hears %o', (event, elsewhere, onMac) => {
    // Each event is read twice, first as on other systems and then as on a Mac, where Meta takes
    // the place of Ctrl.
    expect([false, true].map(isMac => permissionKeys(event as KeyboardEvent, isMac))).toEqual([elsewhere, onMac])
  })
})
