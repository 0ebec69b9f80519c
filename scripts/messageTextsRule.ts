import type { Rule } from 'eslint'
import type { CallExpression, Literal, Node } from 'estree'
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'

/** Texts by their whole key. */
export type Texts = Record<string, string>

export function flattenTexts(messages: object, path = ''): Texts {
  return Object.assign({}, ...Object.entries(messages).map(([key, message]) =>
    typeof message === 'object' && !Array.isArray(message) ? flattenTexts(message, `${path}${key}.`) : { [path + key]: String(message) }))
}

/** A catalogue with a file for each section. */
export function readTexts(folder: string): Texts {
  return Object.assign({}, ...readdirSync(folder).filter(name => name.endsWith('.json')).map((file) => {
    const section = file.slice(0, -'.json'.length)
    return flattenTexts(JSON.parse(readFileSync(join(folder, file), 'utf8')), section === 'words' ? '' : `${section}.`)
  }))
}

/** Each message's key with the names of the values that it takes. */
type MessageValues = Record<string, string[]>

export function readMessageValues(texts: Texts): MessageValues {
  return Object.fromEntries(Object.entries(texts).map(([key, text]) => [key, [...text.matchAll(/\{\s*([a-z]\w*)\s*\}/gi)].map(([, name]) => name!)]))
}

/** The keys that a call may use: some calls choose between several. */
function keysIn(node?: Node): Literal[] {
  if (node?.type === 'ConditionalExpression')
    return [...keysIn(node.consequent), ...keysIn(node.alternate)]
  return node?.type === 'Literal' && typeof node.value === 'string' ? [node] : []
}

/**
 * Reports texts that no catalogue has, and calls that leave out a value of their text.
 * The catalogue comes as an option, so that a cached result ends with every change of it.
 */
export const messageTextsRule: Rule.RuleModule = {
  meta: { type: 'problem', schema: [{ type: 'object' }] },
  create(context) {
    const messages = context.options[0] as MessageValues
    const translators = new Set(['$t'])

    function check(node: CallExpression): void {
      if (node.callee.type === 'Identifier' && translators.has(node.callee.name))
        keysIn(node.arguments[0]).forEach(key => checkText(node, key))
    }

    function checkText(node: CallExpression, key: Literal): void {
      const [, values, count] = node.arguments
      const needed = Object.hasOwn(messages, String(key.value)) ? messages[String(key.value)] : undefined
      if (!needed)
        return context.report({ node: key, message: `No catalogue has the text "${key.value}".` })
      // Values that are put together elsewhere are not checked.
      if (values && (values.type !== 'ObjectExpression' || values.properties.some(({ type }) => type !== 'Property')))
        return
      const given = (values?.properties ?? []).map(property => property.type === 'Property' && (property.key as { name?: string }).name)
      const missing = needed.filter(name => !given.includes(name) && !(count && ['count', 'n'].includes(name)))
      if (missing.length > 0)
        context.report({ node, message: `The text "${key.value}" needs ${missing.join(', ')}.` })
    }

    const visitor: Rule.RuleListener = {
      ImportDeclaration({ source, specifiers }) {
        if (String(source.value).endsWith('i18n/i18n.ts') || source.value === './i18n.ts')
          specifiers.forEach(({ local }) => local.name === 't' && translators.add('t'))
      },
      CallExpression: check,
    }
    const template = context.sourceCode.parserServices as {
      defineTemplateBodyVisitor?: (template: Record<string, (node: Node & never) => void>, script: Rule.RuleListener) => Rule.RuleListener
    }
    return template.defineTemplateBodyVisitor?.({ CallExpression: check }, visitor) ?? visitor
  },
}
