/** Why the public hub of models does not give what was asked for. */
export function explainHubStatus(status: number): string {
  if (status === 401 || status === 404)
    return 'The model was not found, or its owner wants a login'
  // The hub limits the requests of each address.
  return status === 429 || status >= 500 ? 'Hugging Face does not answer now. Try again in a while.' : `The model hub answered with status ${status}`
}
