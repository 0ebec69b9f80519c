/** How to reach a server that speaks Ollama's protocol. */
export interface OllamaServer {
  baseURL: string
  headers?: Record<string, string>
  fetch?: typeof globalThis.fetch
}
