/*
 * Checks the plain functions behind the pickers: how models are grouped and searched, what the
 * model button says, and how folders are named. Groups and labels are flattened to short strings,
 * so that order, titles and contents are compared at once. The grouping tests share one list of
 * models.
 */
import { expect, test } from 'vitest'
import type { ModelPickerOption } from '../../base/model-labels.ts'
import { groupModelPickerRows } from './group-models.ts'
import { modelTriggerLabel } from './model-provider.ts'
import { workingDirDisplayPath, workingDirLabel } from './working-dir-label.ts'

/**
 * The name is the id unless `more` brings another, since it is spread last.
 */
const model = (id: string, more: Partial<ModelPickerOption> = {}): ModelPickerOption => ({ id, name: id, ...more })
const models = [
  model('quorlix/qwen4', { local: true }),
  model('fireworks/deep'),
  model('google/neon', { name: 'Gemini 4 Neon' }),
  model('google/off', { disabled: true }),
  model('agent-tavik/agent-tavik'),
  model('quorlix/mistral', { local: false, providerId: 'own-server' }),
  ...['a', 'b', 'c', 'd'].map((name) => model(`anthropic/${name}`)),
]

/**
 * Writes each group as its title and the part of each id after the slash, so 'google/neon' under
 * "Favorites" reads 'Favorites: neon'.
 */
const listed = (choices: { favorites?: string[]; recent?: string[]; query?: string }) =>
  groupModelPickerRows({ models, favorites: [], recent: [], query: '', ...choices }).map(
    ({ title, items }) => `${title}: ${items.map(({ id }) => id.split('/')[1]).join(' ')}`,
  )

test('models are listed once: favourites, then recent ones, then by provider', () => {
  const [a, b, c, d] = ['a', 'b', 'c', 'd'].map((name) => `anthropic/${name}`)
  // 'gone' has no model and the disabled 'off' can't be a favourite, though it stays with its
  // provider. Of the recent ones b is already listed, and three places go to d, a and c, which
  // leaves neon to its provider. No Anthropic group remains, as all four of its models stand
  // above.
  expect(listed({ favorites: [b!, 'google/off', 'gone'], recent: [b!, d!, a!, c!, 'google/neon'] })).toEqual([
    'Favorites: b',
    'Recent: d a c',
    'Vantrel: agent-tavik',
    'Vantrel Cloud: neon off',
    'Fireworks AI: deep',
    'Local · Quorlix: qwen4',
    'Your own server: mistral',
  ])
})

test.each([
  ['gemini4', ['Vantrel Cloud: neon']],
  ['DeepSeek', ['Fireworks AI: deep']],
  ['offline', ['Local · Quorlix: qwen4']],
  ['local', ['Local · Quorlix: qwen4', 'Your own server: mistral']],
  ['nothing', []],
])('a search for %s finds %j, favourite or not', (query, found) => {
  // While searching, the favourite neon stays under its provider.
  expect(listed({ query, favorites: ['google/neon'] })).toEqual(found)
})

test.each([
  [undefined, '', 'Select model'],
  [undefined, 'anthropic/claude-x', 'Anthropic / claude-x'],
  [undefined, 'google/gemini-4-neon', 'gemini-4-neon'],
  [model('quorlix/q', { name: 'Zuzurav 2 Mini (Local · $0)' }), 'quorlix/q', 'Local / Zuzurav 2 Mini'],
  [
    model('quorlix/own', { local: false, providerId: 'own-server', providerName: 'Your own server' }),
    'quorlix/own',
    'quorlix/own',
  ],
  [model('agent-tavik/agent-tavik'), 'agent-tavik/agent-tavik', 'Agent Tavik'],
])('the button for %j and %s says %s', (row, id, label) => {
  // Joining relies on the provider coming before the model, and on its key being absent when there
  // is none: an undefined value would leave ' / ' in front.
  expect(Object.values(modelTriggerLabel(row, id)).join(' / ')).toBe(label)
})

// Each row holds the path, the short label and the full display. '/homes/ada/' only resembles a
// home folder, so it keeps its path, while 'C:\\Users\\ada\\work\\' becomes '~/work', with its
// slashes turned and the last one dropped.
test.each([
  ['', 'Choose folder', ''],
  ['/Users/ada', '~', '~'],
  ['/Users/ada/src/app', 'app', '~/src/app'],
  ['/root', '~', '~'],
  ['/var/home/ada/src', 'src', '~/src'],
  ['/homes/ada/', 'ada', '/homes/ada/'],
  ['c:/', 'C:\\', 'c:/'],
  ['C:\\Users\\ada\\work\\', 'work', '~/work'],
  ['/', '/', '/'],
])('the folder %j is called %s, in full %s', (path, label, display) => {
  expect([workingDirLabel(path), workingDirDisplayPath(path)]).toEqual([label, display])
})
