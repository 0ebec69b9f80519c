interface PullStatus { digest?: string, completed?: number, total?: number }

/** An Ollama server tells of each file of a model from its beginning. Adds up all that it has named so far. */
export function createPullCount() {
  const files = new Map<string | undefined, Required<Omit<PullStatus, 'digest'>>>()
  return ({ digest, completed = 0, total = 0 }: PullStatus): { completed: number, total: number, percent: number } => {
    files.set(digest, { completed, total })
    const sumOf = (amount: 'completed' | 'total') => [...files.values()].reduce((sum, file) => sum + file[amount], 0)
    const [arrived, whole] = [sumOf('completed'), sumOf('total')]
    return { completed: arrived, total: whole, percent: whole > 0 ? arrived / whole * 100 : 0 }
  }
}
