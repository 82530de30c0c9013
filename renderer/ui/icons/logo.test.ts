/*
 * Pins the exact path strings of the mark in its three forms, so that a change to the geometry or
 * the rounding shows up here.
 */
import { expect, test } from 'vitest'
import { getIconPaths } from './icon.tsx'
import { logoOutlinePaths, logoPaths } from './logo.ts'

test('the mark at its own size, as an icon and as filled shapes', () => {
  expect(logoPaths()).toEqual({ ring: 'M22 18a18 18 0 1 0 20 0', bar: 'M32 10v22' })
  expect(getIconPaths('vantrel')).toEqual(['M8.25 6.75a6.75 6.75 0 1 0 7.5 0', 'M12 3.75v8.25'])
  expect(logoOutlinePaths()).toEqual({
    ring: 'M20.611 15.921A20.5 20.5 0 1 0 43.389 15.921A2.5 2.5 0 0 0 40.611 20.079A15.5 15.5 0 1 1 23.389 20.079A2.5 2.5 0 0 0 20.611 15.921Z',
    bar: 'M29.5 10A2.5 2.5 0 0 1 34.5 10V32A2.5 2.5 0 0 1 29.5 32Z',
  })
  // A name that plain objects inherit must not pass for an icon.
  expect(getIconPaths('toString')).toBeUndefined()
})
