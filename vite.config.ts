import { fileURLToPath } from 'node:url'
import ui from '@nuxt/ui/vite'
import vue from '@vitejs/plugin-vue'
import { defineConfig } from 'vite'
import { pdfReader } from './scripts/pdfReader.ts'
import { textsWithFiles } from './scripts/textsWithFiles.ts'
import { kit } from './ui/kit/theme/kit.ts'
import './scripts/buildBridge.ts'

/** The page's own database needs shared memory, which browsers give only to isolated pages. */
const isolation = {
  'Cross-Origin-Opener-Policy': 'same-origin',
  'Cross-Origin-Embedder-Policy': 'credentialless',
}

/** Zod says in fifty languages what nobody reads: its messages are for the log. They would be a tenth of the first script. */
const zodInEnglish = {
  name: 'zod-in-english',
  load: (id: string) => id.endsWith('/zod/v4/locales/index.js') ? 'export { default as en } from "./en.js"' : undefined,
}

/** What nearly every start shows: the frame, and a conversation with all that the rooms put around its composer. */
const firstPage = /\/ui\/(?:shell\/layouts\/ShellLayout|chat\/page\/ConversationPage|(?:chat|context|knowledge|prompts|tools|webdata)\/(?:turnstiles\/)?composer\/.+|personas\/(?:users\/)?chat\/.+)\.vue|\/prompts\/composer\/slashKey/

const projectRoot = fileURLToPath(new URL('.', import.meta.url))

export default defineConfig({
  root: 'ui',
  plugins: [
    zodInEnglish,
    pdfReader,
    vue(),
    textsWithFiles(`${projectRoot}locales/en-US`),
    ui({
      root: projectRoot,
      // The plugin's type knows none of our own colors.
      ui: kit as object,
      autoImport: false,
      colorMode: false,
      icon: { clientBundle: { scan: { globInclude: ['{ui,main,registries}/**/*.{vue,ts}'] } } },
    }),
  ],
  server: { headers: isolation },
  preview: { headers: isolation },
  worker: { format: 'es', plugins: () => [pdfReader] },
  // The package's form for browsers needs the document, which workers do not have.
  resolve: { alias: { 'decode-named-character-reference': `${projectRoot}node_modules/decode-named-character-reference/index.js` } },
  optimizeDeps: { exclude: ['@sqlite.org/sqlite-wasm'] },
  build: {
    outDir: `${projectRoot}/dist/ui`,
    emptyOutDir: true,
    target: 'esnext',
    rolldownOptions: {
      output: {
        codeSplitting: {
          groups: [
            { name: 'program', tags: ['$initial'], priority: 1 },
            // One file instead of two hundred small ones, which would load in waves, each only after the one before has run.
            { name: 'firstPage', test: id => firstPage.test(id.replaceAll('\\', '/')) },
          ],
        },
      },
    },
  },
})
