export interface KnowledgeEmbeddingRequests {
  /** One vector of length 1 for each text, in their order. The first request for a model may have to download it. */
  'transformer:runTransformation': (request: { texts: string[], modelId: string }) => Float32Array[]
}

export interface KnowledgeEmbeddingEvents {
  /** In percent, while a model is being downloaded. */
  'transformer:downloadProgress': { modelId: string, progress: number }
}
