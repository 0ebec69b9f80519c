/*
 * Checks that `moveToolPictures` takes files out of tool answers and sends them on as a user
 * message only to a model that can see.
 */
import type { LanguageModelV4Prompt } from '@ai-sdk/provider'
import { expect, it } from 'vitest'
import { moveToolPictures } from './toolPictures.ts'

const picture = { type: 'file' as const, mediaType: 'image/png', data: { type: 'data' as const, data: 'AAAA' } }
const answer = (toolCallId: string, ...value: object[]) => ({ role: 'tool', content: [{ type: 'tool-result', toolCallId, toolName: 'x', output: { type: 'content', value } }] })
/**
 * The picture sits in the first of two answers, so it has to wait until the second has passed.
 */
const prompt = [answer('1', { type: 'text', text: 'Here:' }, picture), answer('2', { type: 'text', text: 'No picture' })] as LanguageModelV4Prompt

it('puts the pictures of tools behind all answers, as a message that every protocol takes', () => {
  const moved = moveToolPictures(prompt, true)
  expect(moved.map(({ role }) => role)).toEqual(['tool', 'tool', 'assistant', 'user'])
  expect(moved[3]!.content).toEqual([{ type: 'text', text: expect.any(String) }, picture])
  // The data must be gone from the answers themselves, or the picture would be sent twice.
  expect(JSON.stringify(moved.slice(0, 2))).not.toContain('AAAA')
})

it('never sends a picture to a model that cannot see', () => {
  expect(JSON.stringify(moveToolPictures(prompt, false))).not.toContain('AAAA')
})
