interface InferenceEndpoint {
  /** Missing when the address cannot be read. */
  baseURL?: string
  token?: string
}

/** Other programs want the "/v1" of the interface that Ollama has beside its own. */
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
