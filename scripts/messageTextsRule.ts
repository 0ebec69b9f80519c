import type { Rule } from 'eslint'
import type { CallExpression, Node } from 'estree'
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'

/** Each message's key with the names of the values that it takes. */
export type MessageValues = Record<string, string[]>

function collect(messages: object, path: string, found: MessageValues): void {
  for (const [key, message] of Object.entries(messages)) {
    if (typeof message === 'object' && !Array.isArray(message))
      collect(message, `${path}${key}.`, found)
    else
      found[path + key] = [...String(message).matchAll(/\{\s*([a-z]\w*)\s*\}/gi)].map(([, name]) => name!)
  }
}

export function readMessageValues(folder: string): MessageValues {
  const found: MessageValues = {}
  for (const file of readdirSync(folder).filter(name => name.endsWith('.json'))) {
    const section = file.slice(0, -'.json'.length)
    collect(JSON.parse(readFileSync(join(folder, file), 'utf8')), section === 'words' ? '' : `${section}.`, found)
  }
  return found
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
      const [key, values, count] = node.arguments
      if (node.callee.type !== 'Identifier' || !translators.has(node.callee.name) || key?.type !== 'Literal' || typeof key.value !== 'string')
        return
      const needed = Object.hasOwn(messages, key.value) ? messages[key.value] : undefined
      if (!needed)
        return context.report({ node: key, message: `No catalogue has the text "${key.value}".` })
      // Values that are put together elsewhere cannot be seen here.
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
    const template = context.sourceCode.parserServices as { defineTemplateBodyVisitor?: (template: Record<string, (node: Node & never) => void>, script: Rule.RuleListener) => Rule.RuleListener }
    return template.defineTemplateBodyVisitor?.({ CallExpression: check }, visitor) ?? visitor
  },
}
