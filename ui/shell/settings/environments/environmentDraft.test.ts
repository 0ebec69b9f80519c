/*
 * Checks how rows of the editor become stored variables and back, which names an environment may
 * have, and what a search finds it by. The fixtures are plain objects built by environment(), and
 * the name cases run against two existing environments, "prod" and "lab".
 */
import { describe, expect, it } from 'vitest'
import { environmentNameProblem, matchesEnvironment, toRows, toVariableKey, toVariables } from './environmentDraft.ts'

const environment = (name: string) => ({ id: name, name, variables: [{ key: 'API_KEY', value: 'x' }] })
const prod = environment('prod')

describe('an environment in the editor', () => {
  it('keeps complete rows as they were typed', () => {
    const rows = [{ key: 'A', value: ' x ' }, { key: 'B', value: ' ' }, { key: '', value: 'y' }].map((row, index) => ({ ...row, id: String(index) }))
    expect(toVariables(rows)).toEqual([{ key: 'A', value: ' x ' }])
    expect(toVariables(toRows([]))).toEqual([])
    // Each character outside letters, digits and "_" becomes one "_". The emoji counts once
    // because the pattern has the u flag; without it, its two code units would give two.
    expect(toVariableKey('api key-2 ü😀')).toBe('api_key_2___')
  })

  // The third column is the end of the message key. Names are trimmed before they are compared,
  // and case matters: " prod " is a duplicate while "Prod" is free. An edited environment may keep
  // its own name.
  it.each([
    ['Prod', undefined, undefined],
    [' prod ', undefined, 'duplicateName'],
    ['prod', prod, undefined],
    ['lab', prod, 'duplicateName'],
    [' ', undefined, 'nameRequired'],
    ['x'.repeat(300), undefined, 'nameTooLong'],
  ])('checks the name of case %#', (name, edited, problem) => {
    expect(environmentNameProblem(name, [prod, environment('lab')], edited)).toBe(problem && `environment.${problem}`)
  })

  it.each([['PRO', true], ['api_', true], ['value', false], [' ', true]])('is found by "%s": %s', (search, expected) => {
    expect(matchesEnvironment(prod, search)).toBe(expected)
  })
})
