import { join } from 'node:path'
import antfu from '@antfu/eslint-config'
import { messageTextsRule, readMessageValues, readTexts } from './scripts/messageTextsRule.ts'
import { translationsRule } from './scripts/translationsRule.ts'

const texts = readTexts(join(import.meta.dirname, 'locales', 'en-US'))

export default antfu({
  vue: true,
  typescript: true,
  formatters: false,
  markdown: false,
  ignores: ['dist', 'locales/en-US', 'registries'],
}, {
  rules: {
    // A file reads from its subject to its details; functions may use what stands below them.
    'ts/no-use-before-define': ['error', { functions: false, classes: false, variables: false }],
    // A type and its constructors may share a name; the type check knows real repetitions.
    'ts/no-redeclare': 'off',
    'style/max-statements-per-line': ['error', { max: 2 }],
    'antfu/no-top-level-await': 'off',
    'antfu/reasonable-newline': 'off',
    // One console line is how a script or a service without a window speaks.
    'no-console': 'off',
    'node/prefer-global/process': ['error', 'always'],
    'node/prefer-global/buffer': ['error', 'always'],
  },
}, {
  files: ['**/*.ts'],
  ignores: ['**/*.test.ts', 'test/**'],
  // A longer line needs a name for one of its parts, or a list written line by line. One long text or pattern may stand as it is.
  rules: { 'style/max-len': ['error', { code: 160, ignoreComments: true, ignorePattern: '^import |^ *[A-Z]+ |^[A-Z\\d]|`\\(?SELECT |sql`|\\.raw`|[\\s(](?:\'[^\']{100}|`[^`]{100}|/\\S.{99})' }] },
}, {
  files: ['**/*.vue'],
  rules: {
    // The same, and one list of classes may stand as it is.
    'vue/max-len': ['error', {
      code: 160,
      ignoreComments: true,
      ignorePattern: '^import |^ *(?:<[\\w.]+ )?class="[^"]*"(?: ?/?>)?$|^[^<"]*[\\s(](?:\'[^\']{100}|`[^`]{100}|/\\S.{99})',
    }],
    // A start tag takes one line, or one for each attribute: break after its name, and "lint -- --fix" does the rest.
    'vue/max-attributes-per-line': ['error', { singleline: 99, multiline: 1 }],
  },
}, {
  files: ['main/**/*.ts'],
  // When the log cannot be renamed, its next line tries again.
  ignores: ['**/*.test.ts', 'main/shell/system/files.ts', 'main/shell/log/logFile.ts'],
  rules: {
    'no-restricted-imports': ['error', { paths: [
      { name: 'node:fs/promises', importNames: ['rename'], message: 'On Windows it fails while a virus scanner looks at the file: use renamePatiently.' },
      { name: 'node:fs', importNames: ['renameSync'], message: 'On Windows it fails while a virus scanner looks at the file: use renameSyncPatiently.' },
    ] }],
  },
}, {
  files: ['ui/**/*.{ts,vue}'],
  ignores: ['**/*.test.ts'],
  plugins: { texts: { rules: { known: messageTextsRule } } },
  rules: { 'texts/known': ['error', readMessageValues(texts)] },
}, {
  files: ['locales/full/*.json'],
  plugins: { translations: { rules: { whole: translationsRule } } },
  rules: {
    'translations/whole': ['error', texts],
    // French puts blanks before its signs that do not break.
    'no-irregular-whitespace': 'off',
  },
})
