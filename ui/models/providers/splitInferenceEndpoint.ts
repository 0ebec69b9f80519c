interface InferenceEndpoint {
  /** Missing when the address cannot be read. */
  baseURL?: string
  token?: string
}

/** Removes the "/v1" that other programs want: Ollama's own interface lies beside it. */
export const withoutOpenAIPath = (address: string): string => address.replace(/\/v1$/, '')

/** Takes the access token out of an endpoint that carries one. */
export function splitInferenceEndpoint(endpoint: string): InferenceEndpoint {
  const url = URL.parse(endpoint.trim())
  if (!url || !/^https?:$/.test(url.protocol))
    return {}
  const token = url.searchParams.get('token') || decodeURIComponent(url.username) || undefined
  url.searchParams.delete('token')
  url.username = ''
  url.password = ''
  return { baseURL: url.href.replace(/\/+$/, ''), token }
}
