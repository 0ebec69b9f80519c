/*
 * Turns the server's failed replies into errors with a readable message. The schema accepts the
 * two shapes of error body, and the handler passes a matching body to the function that words the
 * message.
 */
import { createJsonErrorResponseHandler } from '@ai-sdk/provider-utils'
import { z } from 'zod'

export const ollamaErrorSchema = z.union([
  z.object({
    error: z.object({ message: z.string(), type: z.string().nullish(), code: z.union([z.string(), z.number()]).nullish(), param: z.any().nullish() }),
  }),
  z.object({ error: z.string(), details: z.string().optional() }),
])

/** The name before a complaint, without the address of the registry that the model came from. */
function nameBefore(text: string, complaint: string): string {
  // A text such as "registry.ollama.ai/library/m:latest does not support tools" gives "m:latest".
  // If nothing stands before the complaint, the name is empty and "This model" takes its place.
  const [name = ''] = text.slice(0, text.indexOf(complaint)).trim().split(/\s+/)
  return name.replace(/^registry\.ollama\.ai\/library\//, '') || 'This model'
}

export function messageOfOllamaError(body: z.infer<typeof ollamaErrorSchema>): string {
  const { error } = body
  if (typeof error === 'object')
    return error.message || 'An error occurred'
  // With blank details the bare text "Proxy error" falls through to the last return.
  if (error === 'Proxy error' && 'details' in body && body.details?.trim())
    return `Proxy error: ${body.details}`
  if (error.includes('does not support tools'))
    return `${nameBefore(error, 'does not support tools')} does not support tools.`
  if (error.includes('does not support thinking')) {
    const advice = 'You may need to pull the model again to get the latest version with full thinking support.'
    return `${nameBefore(error, 'does not support thinking')} does not support thinking. ${advice}`
  }
  return error
}

export const ollamaFailedResponseHandler = createJsonErrorResponseHandler({ errorSchema: ollamaErrorSchema, errorToMessage: messageOfOllamaError })
