/** Runs what it is given one after the other, whatever becomes of each. */
export function createOrder(): <T>(work: () => T | Promise<T>) => Promise<T> {
  let last: Promise<unknown> = Promise.resolve()
  return (work) => {
    const done = last.then(() => work())
    last = done.catch(() => {})
    return done
  }
}
