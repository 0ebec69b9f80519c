/** Never begins a task twice at once, for instance when a reloaded page asks for it again. */
export function createJoinedTasks() {
  const running = new Set<string>()

  return async (task: () => Promise<void>, ...description: unknown[]): Promise<void> => {
    const key = JSON.stringify(description)
    if (running.has(key))
      return
    running.add(key)
    await task().finally(() => running.delete(key))
  }
}
