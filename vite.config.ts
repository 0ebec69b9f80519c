import { fileURLToPath } from 'node:url'
import ui from '@nuxt/ui/vite'
import vue from '@vitejs/plugin-vue'
import { defineConfig } from 'vite'
import { kit } from './ui/kit/theme/kit.ts'

const projectRoot = fileURLToPath(new URL('.', import.meta.url))

export default defineConfig({
  root: 'ui',
  plugins: [
    vue(),
    ui({
      root: projectRoot,
      ui: kit,
      autoImport: false,
      colorMode: false,
      icon: { clientBundle: { scan: { globInclude: ['ui/**/*.{vue,ts}'] } } },
    }),
  ],
  build: {
    outDir: `${projectRoot}/dist/ui`,
    emptyOutDir: true,
    target: 'esnext',
  },
})
