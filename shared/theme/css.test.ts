import { expect, test } from 'vitest'
import { themeCssDeclarations } from './css.ts'

test('a standalone document gets every token as a property before the roles that refer to them', () => {
  const declarations = themeCssDeclarations.split(';')
  expect(declarations.slice(0, 3)).toEqual(['color-scheme:dark', '--vx-void:#000000', '--vx-surface-0:#09090b'])
  expect(declarations).toContain('--vx-dur-fast:140ms')
  const defined = new Set<string>()
  for (const declaration of declarations) {
    for (const [, used] of declaration.matchAll(/var\((--[\w-]+)\)/g)) expect(defined).toContain(used)
    defined.add(declaration.slice(0, declaration.indexOf(':')))
  }
  expect(defined.size).toBe(declarations.length)
})
