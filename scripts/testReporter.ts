import type { Reporter, TestCase, TestModule } from 'vitest/node'
import { writeFileSync } from 'node:fs'
import { relative } from 'node:path'
import { stripVTControlCharacters } from 'node:util'

type TestError = Parameters<NonNullable<Reporter['onTestRunEnd']>>[1][number]

const firstLineOf = (message: string) => stripVTControlCharacters(message).split('\n', 1)[0]

/** Says in one line what failed where. */
function describeFailure(module: TestModule, name: string, errors: readonly TestError[]): string {
  const [error] = errors
  const line = error?.stacks?.find(({ file }) => file === module.moduleId)?.line
  const reason = [firstLineOf(error?.message ?? 'failed'), ...error?.cause?.message ? [firstLineOf(error.cause.message)] : []].join(' Cause: ')
  return `✗ ${relative(process.cwd(), module.moduleId)}${line ? `:${line}` : ''} ${name}: ${reason}`
}

/** What `npm test` counts, and tries once more, by file. */
export interface TestCounts {
  files: Record<string, { passed: number, failed: string[] }>
  /** Errors that no test had asked for. */
  unhandled: number
}

/** Writes the counts for `npm test` and, where nobody watches a terminal, one line for each failed test. */
export default class TestReporter implements Reporter {
  onTestCaseResult(test: TestCase): void {
    const { state, errors } = test.result()
    if (state === 'failed' && !process.stdout.isTTY)
      console.log(describeFailure(test.module, test.fullName, errors))
  }

  onTestRunEnd(modules: readonly TestModule[], unhandledErrors: readonly TestError[]): void {
    const counts: TestCounts = { files: {}, unhandled: unhandledErrors.length }
    for (const module of modules) {
      const tests = [...module.children.allTests()]
      const withState = (wanted: string) => tests.filter(test => test.result().state === wanted)
      const failed = withState('failed').map(({ fullName }) => fullName)
      // A file that breaks off before its tests counts as a failed test.
      if (module.errors().length > 0) {
        failed.push('The file')
        console.log(describeFailure(module, 'The file', module.errors()))
      }
      counts.files[relative(process.cwd(), module.moduleId).replaceAll('\\', '/')] = { passed: withState('passed').length, failed }
    }
    for (const { message, stack = '', VITEST_TEST_PATH: file } of unhandledErrors) {
      const places = stack.match(/[^\s(]+\.ts:\d+/g)?.map(place => relative(process.cwd(), place.replace('file://', ''))).join(', ')
      console.log(
        `✗ Outside of any test, while ${relative(process.cwd(), String(file))} ran: ${firstLineOf(message)} (${places})`,
      )
    }
    if (process.env.TEST_COUNTS)
      writeFileSync(process.env.TEST_COUNTS, JSON.stringify(counts))
  }
}
