/** What a model is told of a tool that failed, and what the reader of the reply sees. */
export const toolErrorOutput = (error: unknown) => ({ type: 'error-text', value: error instanceof Error ? error.message : String(error) })
