/*
 * Checks which clipboard texts are refused, with which message, and what the accepted ones become.
 */
import { expect, it } from 'vitest'
import { readPastedCallSettings } from './pastedCallSettings.ts'

it.each([
  ['not JSON', 'Invalid JSON in clipboard'],
  ['5', 'Invalid JSON in clipboard'],
  ['{"temperature":0.6,"top_p":0.95}', 'No model params in clipboard'],
  ['{"modelParams":5}', 'Invalid model params'],
  ['{"modelParams":{},"thinkingConfig":"deep"}', 'Invalid thinking config'],
])('refuses %s', (text, message) => {
  const read = readPastedCallSettings(text)
  // A text that was accepted makes this false, which equals no message, so the test fails.
  expect(read.isErr && read.error.message).toBe(message)
})

it.each([
  ['{"modelParams":{"temperature":"0.2","top_p":1},"thinkingConfig":null,"other":1}', { modelParams: { temperature: 0.2, topP: 1 } }],
  ['[]', { modelParams: {} }],
])('takes %s and empties the rest', (text, settings) => {
  // toEqual passes over keys that are undefined, so emptied parts need not be listed.
  expect(readPastedCallSettings(text).unwrap()).toEqual(settings)
})
