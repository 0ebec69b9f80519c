/*
 * Holds a chat of two prompts, chooses the answer to the first one, and then sends something in
 * one of several ways. What hangs below the former last message shows whether the chosen version
 * was repeated before the new message. The room opened here runs the repetition before a prompt,
 * as its hook.
 */
import type { SplitPersona } from '#ui/chat/send/personas/personaAnswers.ts'
import { expect, it, onTestFinished } from 'vitest'
import { startChatWorld } from '#test/chatWorld.ts'
import { useSplit } from '#ui/chat/send/split.ts'
import { openRoomForTest } from '#ui/core/room.ts'
import { updateConversationText } from '#ui/data/conversations/conversationTexts.ts'
import { repeatChosenVersion, useChosenVersion } from './chosenVersion.ts'

type Split = ReturnType<typeof useSplit>

const critic = { id: 'Critic', name: 'Critic', systemPrompt: { text: 'Name one weak point.' }, isAutoResponder: true } as SplitPersona

// A row gives the name, the type of the conversation, the way of sending, and the text expected
// directly below the former last message: the repeated answer, or the new text itself where
// nothing is repeated.
it.each<[string, 'forgeCanvas' | null, (split: Split) => Promise<unknown>, string]>([
  ['a prompt', 'forgeCanvas', ({ sending }) => sending.submitAndSync({ prompt: 'three' }), 'You said: one'],
  ['a step of a turnstile', 'forgeCanvas', ({ steps }) => steps.backfillAndSendMessageToAssistant({ snapshotArgs: { prompt: 'three' } }), 'You said: one'],
  ['a comment that the user asks for', 'forgeCanvas', ({ sending }) => sending.personas.handleSendPersona(), 'You said: one'],
  ['not for a text that no model answers', 'forgeCanvas', ({ sending }) => sending.submitAndSync({ prompt: 'three', asAssistant: true }), 'three'],
  ['not in a plain chat', null, ({ sending }) => sending.submitAndSync({ prompt: 'three' }), 'three'],
])('repeats the chosen version for a model, also if another conversation was opened: %s', async (_, type, send, expected) => {
  const world = await startChatWorld()
  onTestFinished(world.stop)
  const { session, splitId, split } = await world.openNewChat()
  for (const prompt of ['one', 'two']) {
    await split.submitAndSync({ prompt })
    await world.untilIdle(split)
  }
  const changed = await updateConversationText(session.activeConversation.id, { type })
  changed.unwrap()
  const last = split.leafNode!
  // Chosen id first, then that of the last message, with a blank between. The path leads over the
  // first prompt to its answer, "You said: one". Since the second id is still the leaf when the
  // hook runs, the choice holds.
  useChosenVersion(splitId).value = `${split.tree.messageTree!.children[0]!.children[0]!.id} ${last.id}`
  onTestFinished(openRoomForTest({
    answers: { activePersona: () => critic },
    beforePrompt: [async (splitId) => {
      // The session moves on to another conversation first, so the repetition has to find its
      // canvas by the split and not by what is active.
      session.startTransientConversation({})
      await repeatChosenVersion(splitId)
    }],
  }))
  await send(useSplit(splitId))
  await world.untilIdle(split)
  // The array must match in length too: exactly one child, so a new message beside the repeated
  // version would fail here.
  expect(last.children).toMatchObject([{ content: [{ type: 'text', text: expected }] }])
})
