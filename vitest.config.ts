import { mergeConfig } from 'vite'
import { defineConfig } from 'vitest/config'
import viteConfig from './vite.config.ts'

export default mergeConfig(viteConfig, defineConfig({
  root: import.meta.dirname,
  test: {
    include: ['{main,bridge,shared,ui,workers,scripts,test}/**/*.test.ts'],
    setupFiles: ['test/freshHome.ts'],
    silent: 'passed-only',
    testTimeout: 120_000,
    // Many tests start a browser and the program, which are several processes each.
    maxWorkers: '60%',
    hookTimeout: 120_000,
    expect: { poll: { timeout: 20_000 } },
  },
}))
