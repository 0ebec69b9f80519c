/*
 * Checks which cached logo is shown for which visit, with one row for each branding and query.
 */
import { describe, expect, it } from 'vitest'
import { organizationLogo } from './organizationLogo.ts'

describe('the logo of an organisation', () => {
  // The blanks around the id matter: the visit with org 'acme' matches only because both ids are
  // trimmed before they are compared.
  const cached = { organizationId: ' acme ', logoDataUrl: 'data:image/png;base64,AA' }

  it.each([
    ['shows for its own members', cached, {}, cached.logoDataUrl],
    ['shows on a visit from its own site', cached, { origin: 'tenant', org: 'acme' }, cached.logoDataUrl],
    ['stays away on a visit from another one', cached, { origin: 'tenant', org: 'other' }, undefined],
    ['is none while nothing is cached', null, {}, undefined],
    ['is none when the cache is blank', { organizationId: 'acme', logoDataUrl: ' ' }, {}, undefined],
  ])('%s', (_, branding, query, expected) => {
    expect(organizationLogo(branding, query)).toBe(expected)
  })
})
