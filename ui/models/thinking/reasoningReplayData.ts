/*
 * Copies vendor metadata from a finished response onto its reasoning parts, in place, so it can be
 * replayed. Parts and outputs are paired by their text, since nothing else links them, and
 * metadata of the whole response fills in where a pair has no replay data.
 */
import type { MessagePart, ReasoningPart } from '#ui/data/schema/messageParts.ts'

type Metadata = Record<string, unknown>

interface ReasoningOutput { text: string, providerMetadata?: Metadata, providerOptions?: Metadata }

/** Signatures and encrypted reasoning: what a vendor wants back before it goes on from its own reasoning. */
const REPLAY_FIELDS = ['signature', 'redactedData', 'reasoningEncryptedContent', 'encryptedContent', 'thoughtSignature', 'reasoning_details']

function carriesReplayData(metadata: unknown): metadata is Metadata {
  if (typeof metadata !== 'object' || metadata === null)
    return false
  // Metadata is grouped by vendor, so the fields are sought one level down: { anthropic: {
  // signature: 'abc' } } counts, but an empty reasoning_details array does not.
  return Object.values(metadata).some(options => typeof options === 'object' && options !== null
    && REPLAY_FIELDS.some((field) => {
      const value = (options as Metadata)[field]
      return Array.isArray(value) ? value.length > 0 : Boolean(value)
    }))
}

/**
 * Makes texts comparable that differ only in white space: "a\n  b " becomes "a b".
 */
const fold = (text: string) => text.replace(/\s+/g, ' ').trim()

/** Keeps a response's replay data on the reasoning parts that it belongs to, so that a later request can send them back. */
export function attachReasoningProviderOptions(
  { parts, reasoningOutputs, providerMetadata }: { parts: MessagePart[], reasoningOutputs: ReasoningOutput[], providerMetadata?: Metadata },
): void {
  const reasoningParts = parts.filter((part): part is ReasoningPart => part.type === 'reasoning')
  const fromResponse = carriesReplayData(providerMetadata) ? providerMetadata : undefined
  const attach = (part: ReasoningPart, metadata: Metadata | undefined) => {
    // Replay data that a part already has is never overwritten.
    if (metadata && !carriesReplayData(part.providerOptions))
      part.providerOptions = metadata
  }
  if (reasoningOutputs.length === 0)
    return reasoningParts.forEach(part => attach(part, fromResponse))

  const unused = reasoningOutputs.map(({ text, ...output }) => ({ text: fold(text), metadata: output.providerMetadata ?? output.providerOptions }))
  for (const part of reasoningParts) {
    const text = fold(part.text)
    const equal = unused.filter(output => output.text === text)
    // Among outputs with the same text, one with replay data goes first. A chosen output is then
    // removed, so two equal parts do not both take the same one.
    const chosen = equal.find(({ metadata }) => carriesReplayData(metadata)) ?? equal[0]
    if (chosen)
      unused.splice(unused.indexOf(chosen), 1)
    // Order of preference: the output's replay data, the response's replay data, then the output's
    // plain metadata.
    attach(part, carriesReplayData(chosen?.metadata) ? chosen.metadata : fromResponse ?? chosen?.metadata)
  }
}
