import { mkdtempSync, rmSync, symlinkSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { kindOfPlace, placesHere } from './places.ts'

test('a link belongs to where it leads, also when nothing is there yet', () => {
  const project = mkdtempSync(path.join(tmpdir(), 'vantrel-places-'))
  onTestFinished(() => rmSync(project, { recursive: true }))
  const link = (name: string, target: string) => symlinkSync(target, path.join(project, name))
  link('out', '/etc')
  link('planned', '/etc/none/yet')
  link('circle', 'circle')
  const places = placesHere([project], ['/etc/vantrel'])
  const kinds = ['a/b', 'out/hosts', 'planned', 'circle', 'out/vantrel/key'].map((name) =>
    kindOfPlace(places, path.join(project, name)),
  )
  expect(kinds).toEqual(['own', 'outside', 'outside', 'own', 'private'])
})
