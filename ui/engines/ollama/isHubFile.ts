import { parseModelRef } from '#shared/engines/modelReference.ts'

/** All else names a model of Ollama's own library. */
export const isHubFile = (reference: string): boolean => /\.gguf$/i.test(parseModelRef(reference).specificFile ?? '')
