import antfu from '@antfu/eslint-config'

export default antfu({
  vue: true,
  typescript: true,
  formatters: false,
  markdown: false,
  ignores: ['dist', 'locales', 'registries'],
}, {
  rules: {
    'antfu/reasonable-newline': 'off',
    // One console line is how a script or a service without a window speaks.
    'no-console': 'off',
    'node/prefer-global/process': ['error', 'always'],
    'node/prefer-global/buffer': ['error', 'always'],
  },
})
