/*
 * Follows artifacts and panels from being stored to being answered under their addresses, by
 * calling the request functions directly. The tests share one registry and one temporary
 * workspace, so each uses ids of its own. The file check is tried against real files and a real
 * symbolic link, since it depends on resolved paths.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { checkHtmlArtifactFile } from './artifact-file.ts'
import { artifactPreviewUrl, handleArtifactRequest } from './artifact-preview.ts'
import { ArtifactRegistry } from './artifact-registry.ts'
import { handleMcpAppRequest, McpPanelRegistry } from './mcp-app-panel.ts'

const registry = new ArtifactRegistry()
const workspace = mkdtempSync(path.join(tmpdir(), 'vantrel-workspace-'))
afterAll(() => {
  registry.dispose()
  rmSync(workspace, { recursive: true })
})

const read = async (response: Response) => [response.status, await response.text()]

// Saving twice under one id adds a version instead of replacing the first. The id is trimmed and
// its space becomes `_`, and a blank title falls back to that id.
test('every version of an artifact keeps its address', async () => {
  const save = (rawSource: string) => registry.createOrUpdate({ id: ' report 1 ', title: ' ', kind: 'html', rawSource })
  await save('<p>one</p>')
  const { record, version } = await save('<p>two</p>')
  expect(record).toMatchObject({ id: 'report_1', latestVersion: 2, versions: [{ version: 1 }, { version: 2 }] })
  expect(version).toMatchObject({ title: 'report_1', rawSource: '<p>two</p>' })
  expect(artifactPreviewUrl('report 1', 1)).toBe('vx-artifact://preview/report_1?v=1')

  const ask = (url: string) => read(handleArtifactRequest(url, registry))
  const [one, latest] = [expect.stringContaining('<p>one</p>'), expect.stringContaining('<p>two</p>')]
  expect(await ask(artifactPreviewUrl('report 1', 1))).toEqual([200, one])
  expect(await ask(artifactPreviewUrl('report 1'))).toEqual([200, latest])
  // A version that isn't a number counts as none and gives the latest.
  expect(await ask('vx-artifact://preview/report_1?v=abc')).toEqual([200, latest])
  expect(await ask('vx-artifact://preview/report_1?v=1&view=source')).toEqual([200, '<p>one</p>'])
  // Zero is a number, so it is looked up and not found. `artifactPreviewUrl` itself never writes a
  // version below 1.
  expect(await ask('vx-artifact://preview/report_1?v=0')).toEqual([404, 'Artifact version not found'])
  expect(await ask('vx-artifact://preview/')).toEqual([404, 'Missing artifact ID'])
  // A lone `%` can't be decoded, which is told apart from an empty id.
  expect(await ask('vx-artifact://preview/%')).toEqual([400, 'Bad artifact URL'])
})

// Ids are cut to 96 characters both when storing and when looking up, so the full 120 still find
// the record. An id of blanks has nothing left and is rejected.
test('a long id finds what it was stored under', async () => {
  const id = 'x'.repeat(120)
  await registry.createOrUpdate({ id, title: '', kind: 'code', rawSource: '1' })
  expect(registry.getRecord(id)?.id).toBe('x'.repeat(96))
  await expect(registry.createOrUpdate({ id: ' ', title: '', kind: 'code', rawSource: '' })).rejects.toThrow(
    'Artifact ID must be non-empty.',
  )
})

test('a file of the workspace counts as an artifact only within the folder for them', async () => {
  const folder = path.join(workspace, '.context/artifacts')
  mkdirSync(folder, { recursive: true })
  writeFileSync(path.join(folder, 'a.html'), '')
  writeFileSync(path.join(workspace, 'secret.html'), '')
  symlinkSync(path.join(workspace, 'secret.html'), path.join(folder, 'link.html'))
  // Process 2 differs from the page's process 1, so by default only the path decides.
  const check = (artifactSubpath: string, frameProcessId = 2) =>
    checkHtmlArtifactFile({ frameProcessId, appPageProcessId: 1, workspaceDir: workspace, artifactSubpath })

  // Joining makes a leading slash relative to the artifacts folder, not to the root of the disk.
  expect(await check('/a.html')).toMatchObject({ ok: true })
  expect(await check('b.html')).toEqual({ ok: false, reason: 'Artifact file does not exist.' })
  const escapes = { ok: false, reason: 'Artifact path escapes .context/artifacts root.' }
  // The file exists, so resolving it succeeds and the refusal comes from the comparison with the
  // folder.
  expect(await check('../../secret.html')).toEqual(escapes)
  // The link lies inside the folder but its target doesn't; only the resolved path shows that.
  expect(await check('link.html')).toEqual(escapes)
  expect(await check('a.html', 0)).toMatchObject({ reason: 'Missing valid out-of-process frame processId.' })
  expect(await check('a.html', 1)).toMatchObject({ ok: false, reason: expect.stringContaining('same renderer OS') })
})

// Registering and asking both normalize the name, so `GITHUB/open%20issues` finds
// `github/open_issues`. The title keeps the original spelling, and the body loses its `<base>`.
test('a panel is found under its name, however it is written', async () => {
  const panels = new McpPanelRegistry()
  const panel = { namespace: 'GitHub', panelId: 'open issues', title: '', htmlBody: '<base href="/x"><b>1</b>' }
  expect(panels.registerPanel(panel)).toBe('vx-mcp-app://panel/github/open_issues')

  const ask = (url: string) => read(handleMcpAppRequest(url, panels))
  expect(await ask('vx-mcp-app://panel/GITHUB/open%20issues')).toEqual([
    200,
    expect.stringMatching(/<title>GitHub\/open issues<\/title>.*<body><b>1<\/b><\/body>/s),
  ])
  expect(await ask('vx-mcp-app://panel/github')).toEqual([404, 'Missing MCP namespace/panelId'])
  expect(await ask('vx-mcp-app://panel/github/other')).toEqual([404, 'MCP UI panel not found'])
  expect(await ask('vx-mcp-app://panel/github/%')).toEqual([400, 'Bad MCP App URL'])

  const message = '{"jsonrpc":"2.0","method":"x"}'
  expect(panels.receivePostMessage('vx-mcp-app://panel', message, false).ok).toBe(true)
  // Sandboxed frames without an origin of their own report `null`. That passes only with the last
  // argument true, while the panel scheme's origin passes without it.
  expect(panels.receivePostMessage('null', message, true).ok).toBe(true)
  expect(panels.receivePostMessage('null', message, false)).toMatchObject({ ok: false, byteLength: 0 })
})
