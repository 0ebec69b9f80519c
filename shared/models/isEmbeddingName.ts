/** Whether a model is an embedding model by its name, for servers that say nothing else of it. Nobody can talk to these. */
export const isEmbeddingName = (id: string): boolean => /embed|minilm|\b(?:bge|gte|e5)-/i.test(id)
