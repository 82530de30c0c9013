/*
 * Drives both pickers in a real browser, with mocks that record what each one asks of its owner.
 * The model picker is drawn on a stage whose scene says whether it is open, so its requests to
 * open and close come back to it as a prop. The folder picker opens and closes by itself. Steps
 * within a test build on each other, since query, highlight and focus carry over.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { Stage, show } from '#platform/page/stage.fixture.tsx'
import '../../ui/kit.css'
import type { ModelPickerOption } from '../../base/model-labels.ts'
import { ModelPicker } from './model-picker.tsx'
import { WorkingDirPicker } from './working-dir-picker.tsx'

/**
 * Ids follow from names: model('Beta') has the id 'p/Beta', which is also the selected one below.
 */
const model = (name: string, more: Partial<ModelPickerOption> = {}): ModelPickerOption => ({
  id: `p/${name}`,
  name,
  ...more,
})

/** The picker with an owner that does as it is asked, and what it was asked. */
function showPicker(models: readonly ModelPickerOption[]) {
  const asked = vi.fn()
  show(Stage, {
    draw: (scene, play) => (
      <ModelPicker
        open={scene === 'open'}
        models={models}
        selectedModel="p/Beta"
        favoriteModels={[]}
        recentModels={[]}
        canDownloadLocal
        onRequestedOpen={() => play('open')}
        onRequestedClose={() => play('')}
        onSelectedModel={({ modelId }) => asked('select', modelId)}
        onToggledFavorite={({ modelId }) => asked('favorite', modelId)}
        onRequestedDownloadLocal={({ modelId }) => asked('download', modelId)}
      />
    ),
  })
  // Splicing empties the record, so each reading gives only what was asked since the one before;
  // the call ('select', 'p/Alpha') reads 'select p/Alpha'.
  return () => asked.mock.calls.splice(0).map((call) => call.join(' '))
}

const highlighted = () => document.querySelector('.vx-model-row[data-active]')?.getAttribute('data-model-row-id')

test('a model is found and chosen with the keyboard', async () => {
  const asked = showPicker([
    model('Alpha', { searchTokens: ['gamma'] }),
    model('Beta'),
    model('Off', { disabled: true }),
    model('Gamma', { local: true, ready: false }),
  ])
  const search = page.getByTestId('model-picker-search')
  await userEvent.click(page.getByTestId('app-model-trigger'))
  await expect.element(search).toHaveFocus()
  expect(highlighted()).toBe('p/Beta')
  // From Beta the highlight skips the disabled Off and lands on Gamma.
  await userEvent.keyboard('{ArrowDown}')
  expect(highlighted()).toBe('p/Gamma')
  // Gamma is the last row, so one more step down wraps round to Alpha.
  await userEvent.keyboard('{ArrowDown}{Control>}f{/Control}{Enter}')
  expect(asked()).toEqual(['favorite p/Alpha', 'select p/Alpha'])

  await userEvent.keyboard('gam')
  expect(highlighted()).toBe('p/Gamma') // not the one that is only found by another word
  await userEvent.click(page.getByTestId('model-picker-fav-p/Alpha'))
  // The query is now 'gamx', which fits no model, so Enter must ask for nothing; the next reading
  // holds no 'select'.
  await userEvent.keyboard('x{Enter}')
  await expect.element(page.getByTestId('model-picker-empty')).toBeVisible()
  // Back at 'gam', Gamma is listed again and its download button can be pressed.
  await userEvent.keyboard('{Backspace}')
  await userEvent.click(page.getByTestId('model-picker-download-local-btn'))
  expect(asked()).toEqual(['favorite p/Alpha', 'download p/Gamma'])

  await userEvent.keyboard('{Escape}')
  await expect.element(search).not.toBeInTheDocument()
  await userEvent.click(page.getByTestId('app-model-trigger'))
  // The query doesn't outlive the dialog.
  await expect.element(search).toHaveValue('')
})

test('a folder is chosen among the last ones, or asked for', async () => {
  const asked = vi.fn()
  show(Stage, {
    draw: () => (
      <WorkingDirPicker
        cwd="/home/ada/app"
        recentCwds={['/home/ada/app', ' /srv/site ']}
        onSelectedDirectory={({ path }) => asked(path)}
        onRequestedBrowse={() => asked('browse')}
      />
    ),
  })
  const open = () => userEvent.click(page.getByTestId('working-dir-trigger'))
  await open()
  const items = () => [...document.querySelectorAll('[role=menuitem]')]
  // Label and small path run together in textContent: 'app' and '~/app' give 'app~/app'. The
  // current folder is also among the recent ones, yet is listed once, and ' /srv/site ' has lost
  // its spaces.
  expect(items().map(({ textContent }) => textContent)).toEqual(['app~/app', 'site/srv/site', 'Choose folder…'])
  await userEvent.click(items()[1]!)
  // Picking a folder has closed the menu, so it is opened again.
  await open()
  await userEvent.click(page.getByTestId('working-dir-browse'))
  expect(asked.mock.calls.flat()).toEqual(['/srv/site', 'browse'])
})
