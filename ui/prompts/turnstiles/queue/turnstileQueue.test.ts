import type { PromptStep } from '#ui/chat/send/turnstileSteps.ts'
import type { AttachmentReference } from '#ui/data/schema/selections.ts'
import type { TurnstileEntry } from '#ui/data/schema/turnstileEntries.ts'
import type { QueuedStep, SendStep } from './queueState.ts'
import { afterEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import { searchPattern, SlowPatternError } from '../../steps/searchPattern.ts'
import { parseStepMarkers } from '../../steps/stepMarkers.ts'
import { createTurnstileQueue } from './turnstileQueue.ts'

vi.mock('../../steps/searchPattern.ts', async (original) => {
  const actual = await original<typeof import('../../steps/searchPattern.ts')>()
  return { ...actual, searchPattern: vi.fn(actual.searchPattern) }
})

const model = (id: string) => ({ id, providerId: 'p' })
const say = (prompt: string, rest: object = {}): TurnstileEntry => ({ prompt, ...rest })
const loop = (type: 'loopStart' | 'loopEnd', loopId: string, rest: object = {}): TurnstileEntry => ({ isMeta: true, type, loopId, ...rest }) as TurnstileEntry
const contains = (pattern: string) => ({ target: 'assistant' as const, kind: 'contains' as const, pattern })

/** A queue whose steps are answered by `answer`; what was sent is written down. */
function openQueue(entries: TurnstileEntry[], answer: (text: string, count: number) => string | undefined | Promise<string> = text => `re: ${text}`) {
  const corrections: string[] = []
  const files: AttachmentReference[] = []
  const readFiles = vi.fn(async () => {})
  const takeFiles = async (isCurrent: () => boolean) => {
    await readFiles()
    return isCurrent() ? files.splice(0) : []
  }
  const queue = createTurnstileQueue({ keepSplit: () => () => {}, untilFree: async () => {}, findPersona: async id => id === 'ada' ? { id, partialModelInfo: model('hers') } as never : undefined, findObstacle: chosen => chosen?.id === 'removed' ? 'It is gone' : undefined, findAnswered: () => 'prompt', readReplyTo: () => corrections[0], takeFiles })
  entries.forEach(queue.enqueueEntry)
  const sent: string[] = []
  const requests: PromptStep[] = []
  const send = vi.fn<SendStep>(async (step) => {
    if (!step.isMeta)
      requests.push(step)
    const text = step.isMeta ? step.type : (step.snapshotArgs ?? step).prompt
    sent.push(text)
    return answer(text, sent.length)
  })
  const statuses = () => queue.allQueuedEntries.value.map(({ status }) => ({ waiting: '.', running: '>', skipped: '-', completedWithSuccess: '+', completedWithErrors: 'x' })[status]).join('')
  return { queue, send, sent, requests, statuses, corrections, files, readFiles }
}

function fail(): never {
  throw new Error('The model is gone')
}

const asked = ({ question }: ReturnType<typeof openQueue>['queue']) => question.value.map(({ name }) => name)

afterEach(() => void vi.useRealTimers())

describe('a queue of steps', () => {
  it.each<[string, TurnstileEntry[], (text: string, count: number) => string | undefined, string[], string]>([
    ['goes round until the reply says so', [loop('loopStart', 'L', { exitCondition: contains('done') }), say('{{loop.iteration}}/{{L.iteration}}'), loop('loopEnd', 'L'), say('After {{loop.iteration}}')], (_, count) => count < 2 ? 'no' : 'DONE', ['1/1', '2/2', 'After {{loop.iteration}}'], '++++'],
    ['ends a loop at its limit', [loop('loopStart', 'L'), say('a'), loop('loopEnd', 'L')], () => 'no', ['a', 'a', 'a'], '+++'],
    ['counts an inner loop anew each time', [loop('loopStart', 'A', { maxIterations: 2 }), loop('loopStart', 'B', { maxIterations: 2 }), say('{{A.iteration}}{{B.iteration}}'), loop('loopEnd', 'B'), loop('loopEnd', 'A')], () => '', ['11', '12', '21', '22'], '+++++'],
    ['runs the same loop twice when it was loaded twice', [1, 2].flatMap(() => [loop('loopStart', 'L', { maxIterations: 2 }), say('{{L.iteration}}'), loop('loopEnd', 'L')]), () => '', ['1', '2', '1', '2'], '++++++'],
    ['stops at a loop without an end', [say('a'), loop('loopStart', 'L'), say('b')], () => '', ['a'], '+x.'],
    ['skips what a condition says', [say('a'), { isMeta: true, type: 'if', condition: contains('yes'), onPass: 'skipNext', skipCount: 2 }, say('b'), say('c'), say('d')], () => 'yes', ['a', 'd'], '++--+'],
    ['jumps forward only', [say('a', { label: 'x' }), { isMeta: true, type: 'if', condition: contains('yes'), onFail: 'gotoLabel', gotoLabel: '#x' }, say('b'), say('c', { label: 'x' })], () => 'no', ['a', 'c'], '++-+'],
    ['hands an output on', [say('a', { saveOutputAs: 'my name' }), say('Hi {{my name}}')], text => text === 'a' ? '$& Ann' : '', ['a', 'Hi $& Ann'], '++'],
    ['leaves what follows a failed step for later', [say('a'), say('b')], fail, ['a'], 'x.'],
    ['tries once more, not twice', [say('a', { onError: 'retryOnce' }), say('b')], fail, ['a', 'a'], 'x.'],
  ])('%s', async (_, entries, answer, expected, states) => {
    const { queue, send, sent, statuses } = openQueue(entries, answer)
    await queue.startRunning(send)
    expect(sent).toEqual(expected)
    expect(statuses()).toBe(states)
    expect(queue.isRunning.value).toBe(false)
  })

  it('sends the pieces of a marked text one after another', async () => {
    const { queue, send, sent, requests } = openQueue([])
    for (const piece of parseStepMarkers('Summarise this --c2-- --m-- Now list the risks'))
      queue.enqueueEntry(piece.type === 'm' ? say(piece.content, { partialModelInfo: model('m') }) : piece)
    let running = 0
    await queue.startRunning(async (...step) => {
      expect(++running).toBe(1)
      const output = await send(...step)
      running--
      return output
    })
    expect(sent).toEqual(['Summarise this', 'c', 'c', 'Now list the risks'])
    expect(requests[1]?.snapshotArgs?.partialModelInfo).toEqual(model('m'))
  })

  it('goes on with the step that failed, unless the user skips it', async () => {
    const { queue, send, sent, statuses } = openQueue([say('a'), say('b'), say('c')], text => text === 'a' ? text : fail())
    await queue.startRunning(send)
    expect(queue.allQueuedEntries.value[1]!.error).toBe('The model is gone')
    await queue.startRunning(send)
    expect([sent, statuses()]).toEqual([['a', 'b', 'b'], '+x.'])
    queue.skip(queue.allQueuedEntries.value[1]!)
    await queue.startRunning(send)
    // The last step is sent again, too, though nothing waits behind it.
    await queue.startRunning(send)
    expect([sent, statuses()]).toEqual([['a', 'b', 'b', 'c', 'c'], '+-x'])
  })

  it('says which step has no model any more', async () => {
    const { queue, send, sent } = openQueue([say('a', { partialModelInfo: model('removed') }), say('b')])
    await queue.startRunning(send)
    expect([sent, queue.allQueuedEntries.value[0]!.error, queue.canRun.value]).toEqual([[], 'It is gone', true])
  })

  it('gives up a pattern that searches for too long', async () => {
    const terminate = vi.fn()
    vi.stubGlobal('Worker', class {
      terminate = terminate
      onmessage?: (event: object) => void
      constructor() {
        queueMicrotask(() => this.onmessage?.({ data: 'ready' }))
      }

      postMessage() {}
    })
    onTestFinished(() => void vi.unstubAllGlobals())
    vi.useFakeTimers()
    const { queue, send, sent, statuses } = openQueue([say('a'), { isMeta: true, type: 'if', condition: { ...contains('(a+)+$'), kind: 'regex' } }, say('b')])
    void queue.startRunning(send)
    await vi.advanceTimersByTimeAsync(1000)
    expect([sent, statuses(), queue.allQueuedEntries.value[1]!.error, queue.isRunning.value]).toEqual([['a'], '+x.', expect.stringContaining('(a+)+$'), false])
    expect(terminate).toHaveBeenCalledOnce()
  })

  it('asks the fallback model, else the one of the split', async () => {
    const { queue, send, requests } = openQueue([say('a', { partialModelInfo: model('gone'), onError: 'fallbackModel' }), say('b')], (text, count) => count === 1 ? fail() : text)
    queue.defaultModel.value = model('current')
    await queue.startRunning(send)
    expect(requests.map(({ snapshotArgs, usesFallbackModel }) => [snapshotArgs?.partialModelInfo?.id, usesFallbackModel])).toEqual([['gone', false], ['current', false], ['current', false]])
  })

  it.each<[string, (queue: ReturnType<typeof openQueue>['queue'], lifecycle: Parameters<SendStep>[1]) => void, boolean]>([
    ['pauses after the reply that runs', queue => queue.pause(), true],
    ['pauses when the user ends a reply', (_, lifecycle) => lifecycle.onStopped?.(), true],
    ['sends nothing more once it was stopped', queue => queue.stop(), false],
  ])('%s', async (_, interrupt, canContinue) => {
    const { queue, send, sent, statuses } = openQueue([say('a'), say('b')])
    await queue.startRunning((step, lifecycle) => {
      interrupt(queue, lifecycle)
      return send(step, lifecycle)
    })
    expect([sent, statuses()]).toEqual([['a'], '+.'])
    expect([queue.canContinue.value, queue.canRun.value]).toEqual([canContinue, !canContinue])
    await (canContinue ? queue.continueRunning(send) : queue.startRunning(send))
    expect(sent).toEqual(['a', 'b'])
  })

  it('does a step later that was stopped before it began', async () => {
    const { queue, send, sent, statuses } = openQueue([say('a')])
    await queue.startRunning(async (_, lifecycle) => void lifecycle.onStopped?.())
    expect([statuses(), queue.canContinue.value]).toEqual(['.', true])
    await queue.continueRunning(send)
    expect(sent).toEqual(['a'])
  })

  it('takes what is attached along with the first prompt, also when it was paused while the files were read', async () => {
    const { queue, send, requests, files, readFiles } = openQueue([])
    const [own, attached] = ['own', 'attached'].map(id => ({ id, isSelected: true }))
    queue.applyTurnstileSyncState({ entries: [say('a', { partialSelectableAttachments: [own] }), say('b')] })
    files.push(attached!)
    readFiles.mockReturnValueOnce(new Promise(() => {}))
    const run = queue.startRunning(send)
    await vi.waitFor(() => expect(readFiles).toHaveBeenCalled())
    queue.pause()
    await run
    expect([requests, files, queue.canContinue.value]).toEqual([[], [attached], true])
    await queue.continueRunning(send)
    // The next run is about something else, and does not get the attached file.
    await queue.startRunning(send)
    expect(requests.map(({ snapshotArgs }) => snapshotArgs?.partialSelectableAttachments)).toEqual([[own, attached], [], [own], []])
  })

  it('waits for a value that a step must have', async () => {
    const { queue, send, sent } = openQueue([say('Hi {{name!}}')])
    await queue.startRunning(send)
    expect([sent, asked(queue), queue.canContinue.value]).toEqual([[], ['name'], true])
    queue.answerQuestion({ name: 'Ann' })
    await queue.continueRunning(send)
    // The next run asks again, as it may be about somebody else.
    await queue.startRunning(send)
    expect([sent, asked(queue), queue.variables.userInputVariables.value]).toEqual([['Hi Ann'], ['name'], { name: 'Ann' }])
  })

  it('asks once for all that a loaded turnstile leaves open, and again when its user runs it again', async () => {
    const { queue, send, sent } = openQueue([say('Code {{ x }}')])
    queue.applyTurnstileSyncState({ entries: [say('{{topic}} for {{reader:all}}', { saveOutputAs: 'draft' }), { isMeta: true, type: 'checkpoint', promptForVariables: ['remarks!'] }, say('{{draft}} {{remarks}} {{tone!}}')] })
    queue.skip(queue.allQueuedEntries.value[2] as QueuedStep)
    queue.roundsToRun.value = 2
    await queue.startRunning(send)
    expect([sent, asked(queue)]).toEqual([[], ['topic', 'reader', 'tone']])
    queue.answerQuestion({ topic: 'Tea', reader: '', tone: 'kind' })
    await queue.continueRunning(send)
    // Neither braces nor the emptied default.
    const round = ['Code {{ x }}', 'Tea for ', 're: Tea for  {{remarks}} kind']
    expect(sent).toEqual([...round, ...round])
    await queue.startRunning(send)
    expect([sent.length, asked(queue), queue.variables.userInputVariables.value]).toEqual([6, ['topic', 'reader', 'tone'], { topic: 'Tea', reader: '', tone: 'kind' }])
  })

  it('sends each step the choice that was made for it, and nothing for what was left empty', async () => {
    const { queue, send, sent } = openQueue([])
    queue.applyTurnstileSyncState({ entries: [say('{{select:German|French}} {{number:1-5}} {{notes}}'), say('{{select:formal|casual}} {{number:5-10}}')] })
    await queue.startRunning(send)
    const typed = ['French', '2', '', 'casual', '7']
    // The form does not name fields in which nobody wrote.
    queue.answerQuestion(Object.fromEntries(asked(queue).flatMap((name, index) => typed[index] ? [[name, typed[index]]] : [])))
    await queue.continueRunning(send)
    expect(sent).toEqual(['French 2 ', 'casual 7'])
    // Another turnstile that wants to know the same asks for it again.
    queue.applyTurnstileSyncState({ entries: [say('{{notes}}')] })
    await queue.startRunning(send)
    expect(asked(queue)).toEqual(['notes'])
  })

  it('does not ask for what a loop writes in each round', async () => {
    const { queue, send, sent } = openQueue([])
    queue.applyTurnstileSyncState({ entries: [loop('loopStart', 'L', { maxIterations: 2 }), say('a', { saveOutputAs: 'draft {{loop.iteration}}' }), loop('loopEnd', 'L'), say('{{draft 2}}')] })
    await queue.startRunning(send)
    expect(sent).toEqual(['a', 'a', 're: a'])
  })

  it('takes an emptied number of rounds or of steps to skip for one', async () => {
    const { queue, send, sent } = openQueue([{ isMeta: true, type: 'checkpoint' }, say('a'), say('b')], (_, count) => count < 3 ? '' : fail())
    queue.roundsToRun.value = undefined as never
    await queue.startRunning(send)
    await queue.resolveCheckpointSkip(send, undefined as never)
    expect([sent, queue.canRerun.value]).toEqual([['b'], true])
  })

  it('does not ask again for a step that is tried again', async () => {
    const { queue, send, sent } = openQueue([], (_, count) => count === 1 ? fail() : 'ok')
    queue.applyTurnstileSyncState({ entries: [say('{{topic}}')] })
    await queue.startRunning(send)
    queue.answerQuestion({ topic: 'Tea' })
    await queue.continueRunning(send)
    await queue.startRunning(send)
    expect(sent).toEqual(['Tea', 'Tea'])
  })

  it('works with a reply as it was corrected in the pause', async () => {
    const { queue, send, sent, corrections } = openQueue([say('a', { saveOutputAs: 'x', pauseAfter: true }), { isMeta: true, type: 'if', condition: contains('wrong'), onPass: 'stop' }, say('{{x}}')], () => 'wrong')
    await queue.startRunning(send)
    corrections.push('right')
    await queue.continueRunning(send)
    expect(sent).toEqual(['a', 'right'])
  })

  it('gives nothing on from a step that was stopped before its first word', async () => {
    const { queue, send, sent, requests } = openQueue([say('a', { saveOutputAs: 'draft' }), say('Revise: {{draft}}')])
    await queue.startRunning(async (step, lifecycle) => {
      await send(step, lifecycle)
      lifecycle.onStopped?.()
      return ''
    })
    await queue.continueRunning(send)
    expect(sent).toEqual(['a', 'a', 'Revise: re: a'])
    expect(requests.map(({ wasCutOff }) => wasCutOff)).toEqual([undefined, true, undefined])
  })

  it('asks for no other reply where a pattern was too slow for the first', async () => {
    vi.spyOn(console, 'warn').mockImplementation(() => {})
    vi.mocked(searchPattern).mockRejectedValueOnce(new SlowPatternError('Too slow'))
    const { queue, send, sent, corrections } = openQueue([say('a', { saveOutputAs: 'x', outputTransformer: { type: 'regex', pattern: '\\w+$' }, onError: 'retryOnce' }), say('{{x}}')])
    corrections.push('re: a')
    await queue.startRunning(send)
    expect(sent).toEqual(['a', 'a'])
  })

  it('reads the reply again that stands since before a reload, and its correction', async () => {
    vi.spyOn(console, 'warn').mockImplementation(() => {})
    vi.mocked(searchPattern).mockRejectedValueOnce(new SlowPatternError('Too slow'))
    const { queue, send } = openQueue([say('a', { saveOutputAs: 'x', outputTransformer: { type: 'regex', pattern: '\\w+$' } }), say('{{x}}')])
    await queue.startRunning(send)
    const { queue: next, send: sendAgain, sent, corrections } = openQueue([])
    corrections.push('re: b')
    next.restore(JSON.parse(JSON.stringify(queue.keep())))
    await next.startRunning(sendAgain)
    expect(sent).toEqual(['b'])
  })

  it('pauses between two repeats, too', async () => {
    const { queue, send, sent, statuses } = openQueue([{ isMeta: true, type: 'c', repeat: 2 }, say('b')])
    await queue.startRunning((...step) => {
      queue.pause()
      return send(...step)
    })
    expect([sent, statuses(), queue.canContinue.value]).toEqual([['c'], '..', true])
    await queue.continueRunning(send)
    expect(sent).toEqual(['c', 'c', 'b'])
  })

  it('does the rounds that are left after a reload', async () => {
    const { queue, send, sent } = openQueue([say('a'), say('b')])
    queue.roundsToRun.value = 3
    await queue.startRunning((...step) => {
      // More is to come also at the last step of a round, so a user who leaves then is warned.
      expect(queue.isMoreToCome.value).toBe(true)
      if (sent.length === 2)
        queue.stop()
      return send(...step)
    })
    const { queue: next, send: sendAgain, sent: sentAgain } = openQueue([])
    next.restore(JSON.parse(JSON.stringify(queue.keep())))
    await next.startRunning(sendAgain)
    expect([sent, sentAgain]).toEqual([['a', 'b', 'a'], ['b', 'a', 'b']])
  })

  it('says which prompt may stand already after a reload', async () => {
    const { queue } = openQueue([say('a'), say('b')])
    void queue.startRunning(() => new Promise(() => {}))
    await vi.waitFor(() => expect(queue.allQueuedEntries.value[0]!.status).toBe('running'))
    const { queue: next, send, requests } = openQueue([])
    next.restore(JSON.parse(JSON.stringify(queue.keep())))
    await next.startRunning(send)
    expect(requests.map(({ wasCutOff }) => wasCutOff)).toEqual([true, undefined])
  })

  it.each([['spare'], [undefined]])('asks the fallback model in the place of a persona\'s own, and never that of the chat: %s', async (spare) => {
    const { queue, send, requests } = openQueue([{ personaId: 'ada', prompt: 'a' }], (text, count) => count === 1 ? fail() : text)
    queue.onErrorDefault.value = 'fallbackModel'
    queue.fallbackModelInfoDefault.value = spare ? model(spare) : undefined
    queue.defaultModel.value = model('current')
    await queue.startRunning(send)
    expect(requests.map(({ persona }) => persona?.modelInfoOverride?.id)).toEqual([undefined, spare])
  })

  it.each<[string, (queue: ReturnType<typeof openQueue>['queue'], send: SendStep) => unknown, string[], string]>([
    ['goes on', (queue, send) => queue.resolveCheckpointContinue(send), ['a', 'b', 'c'], '++++'],
    ['skips what there is to skip', (queue, send) => queue.resolveCheckpointSkip(send, 1), ['a', 'c'], '++-+'],
    ['jumps to a label', (queue, send) => queue.resolveCheckpointJump(send, 'end'), ['a', 'c'], '++-+'],
    ['waits again after it was left', queue => queue.stop(), ['a'], '+...'],
  ])('asks at a checkpoint, then %s', async (_, resolve, expected, states) => {
    const { queue, send, sent, statuses } = openQueue([say('a'), { isMeta: true, type: 'checkpoint' }, say('b'), say('c', { label: 'end' })])
    await queue.startRunning(send)
    expect([sent, queue.pendingCheckpoint.value?.entry.isMeta]).toEqual([['a'], true])
    await resolve(queue, send)
    expect([sent, statuses(), queue.pendingCheckpoint.value]).toEqual([expected, states, undefined])
  })

  it('asks anew in each round of a loop, and hands the last answer on until then', async () => {
    const { queue, send, sent } = openQueue([loop('loopStart', 'L', { maxIterations: 2 }), say('Before: {{answer:none}}'), { isMeta: true, type: 'checkpoint', promptForVariables: ['answer'] }, say('After: {{answer:none}}'), loop('loopEnd', 'L')])
    await queue.startRunning(send)
    queue.variables.setVariable('answer', 'yes')
    await queue.resolveCheckpointContinue(send)
    expect(queue.variables.getAllVariables()).toEqual({})
    await queue.resolveCheckpointContinue(send)
    expect(sent).toEqual(['Before: none', 'After: yes', 'Before: yes', 'After: none'])
  })

  it('pauses behind a checkpoint that wants it, and asks no more for a step that was left out', async () => {
    const { queue, send, sent } = openQueue([{ isMeta: true, type: 'checkpoint', pauseAfter: true }, say('{{name!}}'), say('b')])
    await queue.startRunning(send)
    await queue.resolveCheckpointContinue(send)
    expect([queue.canContinue.value, asked(queue)]).toEqual([true, []])
    await queue.continueRunning(send)
    expect(asked(queue)).toEqual(['name'])
    queue.skip(queue.allQueuedEntries.value[1] as QueuedStep)
    expect(asked(queue)).toEqual([])
    await queue.continueRunning(send)
    expect(sent).toEqual(['b'])
  })

  it('goes round once in a loop whose end is skipped, and does what follows', async () => {
    const { queue, send, sent } = openQueue([loop('loopStart', 'A', { maxIterations: 2 }), loop('loopStart', 'B'), say('{{A.iteration}}{{B.iteration}}'), loop('loopEnd', 'B'), loop('loopEnd', 'A'), say('{{loop.iteration}}')])
    queue.skip(queue.allQueuedEntries.value[3] as QueuedStep)
    await queue.startRunning(send)
    expect(sent).toEqual(['11', '21', '{{loop.iteration}}'])
  })

  it('does nothing again when the beginning of a loop is removed while it runs', async () => {
    const { queue, send, sent } = openQueue([say('a'), loop('loopStart', 'L'), say('b'), loop('loopEnd', 'L')])
    await queue.startRunning((...step) => {
      if (sent.length === 1)
        queue.removeEntry(queue.allQueuedEntries.value[1] as QueuedStep)
      return send(...step)
    })
    expect(sent).toEqual(['a', 'b'])
  })

  it('waits between two steps, and a stopped wait starts nothing', async () => {
    vi.useFakeTimers()
    const { queue, send, sent } = openQueue([say('a', { delayInSeconds: 5 }), say('b')])
    void queue.startRunning(send)
    await vi.advanceTimersByTimeAsync(4000)
    expect([sent, queue.delayRemaining.value]).toEqual([['a'], 1])
    queue.stop()
    await vi.advanceTimersByTimeAsync(9000)
    expect([sent, queue.canRun.value]).toEqual([['a'], true])
  })

  it('runs again from the start without what the user has skipped', async () => {
    const { queue, send, sent } = openQueue([say('a', { saveOutputAs: 'x' }), say('b')])
    queue.skip(queue.allQueuedEntries.value[1] as QueuedStep)
    await queue.startRunning(send)
    expect(queue.canRerun.value).toBe(true)
    await queue.startRunning(send)
    expect(sent).toEqual(['a', 'a'])
  })

  it('adds a loaded turnstile to what is there', () => {
    const { queue } = openQueue([say('a')])
    queue.fallbackModelInfoDefault.value = model('mine')
    queue.variables.setUserInputVariables({ name: 'Ann', town: ' ' })
    queue.applyTurnstileSyncState({ entries: [say('b')], fallbackModelInfoDefault: model('theirs'), userInputVariables: { name: 'Bob', town: 'Rome' } })
    expect(queue.allQueuedEntries.value.map(({ entry }) => 'prompt' in entry && entry.prompt)).toEqual(['a', 'b'])
    expect(queue.fallbackModelInfoDefault.value).toEqual(model('mine'))
    expect(queue.variables.userInputVariables.value).toEqual({ name: 'Ann', town: 'Rome' })
  })
})
