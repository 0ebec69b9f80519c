import { expect, it } from 'vitest'
import { emptyTemplate, filledTexts } from './localeTemplate.ts'

it('gives a translator every key, and takes back what was filled in', () => {
  const template = emptyTemplate({ save: 'Save', kit: { close: 'Close', days: ['Mon', 'Tue'] } })
  expect(template).toEqual({ save: '', kit: { close: '', days: ['', ''] } })
  expect(filledTexts({ ...template, save: 'Sichern' })).toEqual({ save: 'Sichern', kit: {} })
})
