import { expect, test } from 'vitest'
import { planTransfer } from './transfer-plan.ts'

const page = 'https://huggingface.co/ada/small'

test.each([
  [{ repoId: 'ada/small', pathInRepo: 'model.gguf' }, 'ada__small'],
  [{ repoId: 'ada/small', pathInRepo: 'Q4/model.gguf' }, 'ada__small__Q4'],
  [{ webseedUrl: `${page}/resolve/main/model.gguf?download=true` }, 'ada__small'],
  [{ webseedUrl: `${page}/blob/4bit/model.gguf` }, 'ada__small__4bit'],
  [{ webseedUrl: 'https://huggingface.co/datasets/ada/small/blob/main/blob/model.gguf' }, 'datasets__ada__small__blob'],
])('a folder is named for where its file comes from: %j', (request, folderName) => {
  expect(planTransfer(request, {})).toMatchObject({ folderName, fileName: 'model.gguf' })
})

test('other sources are told apart by a short hash, whatever a link says beside them', () => {
  const links = ['https://ada:old@host/model.gguf', 'https://ada:new@host/model.gguf', 'https://host/model.gguf?id=2']
  const magnets = ['xt=urn:btih:aa&tr=http://one', 'xt=urn:btih:AA&tr=http://two', 'xt=urn:btih:bb']
  const folders = [
    ...links.map((webseedUrl) => planTransfer({ webseedUrl }, {})),
    ...magnets.map((rest) => planTransfer({ magnet: `magnet:?dn=model.gguf&${rest}` }, {})),
  ].map(({ folderName }) => folderName)
  expect(folders[0]).toMatch(/^model-[0-9a-f]{8}$/)
  expect(folders.map((folder) => folders.indexOf(folder))).toEqual([0, 0, 2, 3, 3, 5])
})

test.each([
  ['Модель', 'Модель.gguf'],
  ['हिन्दी मॉडल.gguf', 'हिन्दी-मॉडल.gguf'],
  ['???', 'model.gguf'],
  ['..', 'model.gguf'],
  ['.hidden.gguf', 'hidden.gguf'],
  [`${'a'.repeat(200)}.safetensors`, `${'a'.repeat(108)}.safetensors`],
  [`x${'я'.repeat(200)}`, `x${'я'.repeat(57)}.gguf`],
])('a file keeps its name and its ending: %s', (displayName, fileName) => {
  expect(planTransfer({ displayName, magnet: 'magnet:?xt=urn:btih:aa' }, {}).fileName).toBe(fileName)
})
