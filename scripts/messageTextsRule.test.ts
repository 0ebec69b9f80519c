/*
 * Runs the rule through ESLint's Linter on one-line snippets and counts its reports, against a
 * small catalogue of texts with and without values.
 */
import { Linter } from 'eslint'
import { expect, it } from 'vitest'
import { messageTextsRule } from './messageTextsRule.ts'

const linter = new Linter()
const config = {
  plugins: { texts: { rules: { known: messageTextsRule } } },
  rules: { 'texts/known': ['error', { 'save': [], 'tag.remove': ['name'], 'tag.some': ['count'] }] },
} as Linter.Config

// "toString" shows that inherited property names do not count as keys. The nested choice gives 2:
// "sav" is unknown, and "tag.remove" lacks its name.
it.each([
  ['$t("save")', 0],
  ['$t("sav")', 1],
  ['$t("toString")', 1],
  ['$t(isNew ? "save" : isOld ? "sav" : "tag.remove")', 2],
  ['$t("tag.remove", { name })', 0],
  ['$t("tag.remove", { nam })', 1],
  ['$t("tag.remove")', 1],
  ['$t("tag.remove", values)', 0],
  ['$t("tag.some", {}, 2)', 0],
  ['import { t } from "#ui/core/i18n/i18n.ts"; t("sav")', 1],
  ['const t = setTimeout; t("sav")', 0],
])('%s: %i', (code, problems) => {
  expect(linter.verify(code, config)).toHaveLength(problems)
})
