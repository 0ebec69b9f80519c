import { globSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { mergeConfig } from 'vite'
import { defineConfig } from 'vitest/config'
import viteConfig from './vite.config.ts'

const root = import.meta.dirname
// Vitest knows only slashes, also on Windows.
const tests = globSync('{main,bridge,shared,ui,workers,scripts,test}/**/*.test.ts', { cwd: root }).map(file => file.replaceAll('\\', '/'))

/** What others would still see after the file: mocks, globals, stores, databases, screens. */
const LEAVES_TRACES = /\bvi\.(?:mock|stub|spy|useFake|hoisted|setSystem)|#test\/|pinia|environment|process\.|globalThis|localStorage|overrideAddresses|openRoomForTest|\bmount\b|\.vue'/i
const isPlain = (file: string) => !file.startsWith('test') && !LEAVES_TRACES.test(readFileSync(join(root, file), 'utf8'))

export default mergeConfig(viteConfig, defineConfig({
  root,
  test: {
    setupFiles: ['test/freshHome.ts'],
    silent: 'passed-only',
    // Otherwise lines about `localStorage` overwrite the names of failed tests in a log.
    execArgv: ['--disable-warning=ExperimentalWarning'],
    testTimeout: 120_000,
    // Many tests start a browser and the program, which are several processes each.
    maxWorkers: '100%',
    hookTimeout: 120_000,
    expect: { poll: { timeout: 60_000 } },
    projects: [
      { extends: true, test: { name: 'apart', include: tests.filter(file => !isPlain(file)) } },
      // These tests share a process: most of their time went into loading the same modules again.
      { extends: true, test: { name: 'together', include: tests.filter(isPlain), isolate: false } },
    ],
  },
}))
