import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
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

test('among temporary files, other projects belong to somebody', () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'vantrel-places-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  for (const name of ['app/inner/.git', 'other/.git', 'loose']) mkdirSync(path.join(folder, name), { recursive: true })
  writeFileSync(path.join(folder, 'other/a'), '')
  const kinds = (begun: number) => {
    const places = placesHere([path.join(folder, 'app')], [], begun)
    return ['app/inner', 'loose', 'l*', 'new/a', 'other', 'other/a', '', '*'].map((name) =>
      kindOfPlace(places, path.join(folder, name)),
    )
  }
  expect(kinds(Date.now() + 1000)).toEqual(['own', 'own', 'own', 'own', 'outside', 'outside', 'outside', 'outside'])
  // What the chat itself has cloned there is free.
  expect(new Set(kinds(0))).toEqual(new Set(['own']))
})
