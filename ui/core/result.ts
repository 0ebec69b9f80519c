interface Methods<T> {
  /** The value; a failure throws its error unless `onErr` answers for it. */
  unwrap: <U = T, F = never>(onOk?: (value: T) => U, onErr?: (error: Error) => F) => U | F
  map: <U>(onOk: (value: T) => U, onErr?: (error: Error) => unknown) => Result<U>
  chain: <U>(onOk: (value: T) => Result<U>, onErr?: (error: Error) => Result<U>) => Result<U>
}

export interface Ok<T> extends Methods<T> { isOk: true, isErr: false, value: T }
export interface Err<T = never> extends Methods<T> { isOk: false, isErr: true, error: Error }

/** What every data function answers instead of throwing. */
export type Result<T> = Ok<T> | Err<T>

type Values<R> = { -readonly [K in keyof R]: R[K] extends Result<infer T> ? T : never }

function ok(): Result<undefined>
function ok<T>(value: T): Result<T>
function ok<T>(value?: T): Result<T> {
  return {
    isOk: true,
    isErr: false,
    value: value as T,
    unwrap: <U>(onOk?: (value: T) => U) => (onOk ? onOk(value as T) : value) as U,
    map: onOk => Result.ok(onOk(value as T)),
    chain: onOk => onOk(value as T),
  }
}

/** Stands in for a missing error, so that `error.message` can always be read. The caller chooses the words. */
const emptyError = () => Object.assign(new Error('unknown'), { message: '' })

function err<T = never>(thrown?: unknown): Result<T> {
  const error = (thrown || emptyError()) as Error
  return {
    isOk: false,
    isErr: true,
    error,
    unwrap: (_onOk, onErr) => {
      if (onErr)
        return onErr(error)
      throw error
    },
    map: (_onOk, onErr) => Result.err(onErr ? onErr(error) : error),
    chain: (_onOk, onErr) => onErr ? onErr(error) : Result.err(error),
  }
}

function all<const R extends readonly Result<unknown>[] | Record<string, Result<unknown>>>(results: R): Result<Values<R>> {
  const failure = Object.values(results).find(result => result.isErr)
  if (failure)
    return failure as Result<Values<R>>
  const entries = Object.entries(results).map(([key, result]) => [key, (result as Ok<unknown>).value])
  return Result.ok((Array.isArray(results) ? entries.map(([, value]) => value) : Object.fromEntries(entries)) as Values<R>)
}

/** Runs a step that may throw, and answers its value or its error. */
async function from<T>(step: () => T | Promise<T>): Promise<Result<T>> {
  try {
    return Result.ok(await step())
  }
  catch (error) {
    return Result.err(error)
  }
}

/** Waits for a step whose answer nobody needs; a failure throws its error. */
async function orThrow(answer: Promise<Result<unknown>>): Promise<void> {
  (await answer).unwrap()
}

export const Result = { ok, err, all, from, orThrow }
