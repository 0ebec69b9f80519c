/** Address and token in one text, as people copy it from one program to the other. */
export const buildConnectionUrl = (host: string, token: string): string => `${host.replace(/\/+$/, '')}?token=${encodeURIComponent(token)}`

export function parseConnectionUrl(text: string): { baseURL: string, token?: string } {
  const [address = '', query = ''] = text.trim().split('?', 2)
  return { baseURL: address.replace(/\/+$/, ''), token: new URLSearchParams(query).get('token') || undefined }
}
