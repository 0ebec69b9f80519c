/** Whether a server says in time that it is well. */
export async function answersWell(address: string, patienceMs: number): Promise<boolean> {
  try {
    const response = await fetch(address, { signal: AbortSignal.timeout(patienceMs) })
    await response.body?.cancel()
    return response.ok
  }
  catch {
    return false
  }
}
