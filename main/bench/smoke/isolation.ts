import { toBrowserUrl } from '#platform/shell/urls.ts'
import { type JsonRecord, recordOf, textOf } from '#shared/json/fields.ts'
import { patienceMs, type SmokePage } from './smoke-page.ts'

/** What documents of agents and panels of tool servers could see and reach from their frames. */
export interface IsolationReport {
  readonly artifactReport: JsonRecord
  /** What the main process says of the panel's one valid message. */
  readonly mcpReport: JsonRecord
}

const canary = 'vx_smoke_parent_secret'

/** Shows a probe of each kind in a frame of the page and lets it try what it must not be able to do. */
export async function checkIsolation(page: SmokePage): Promise<IsolationReport> {
  await page.run(`localStorage.setItem('${canary}', 'BLUE_VALVE_PAGEVIEW_CLAMP')`)
  try {
    const artifact = await page.invoke('artifactCreateOrUpdate', {
      id: 'sec-probe',
      title: 'Security Probe',
      kind: 'html',
      rawSource: `<p id="art-ok">hello</p><script>(${probeFromArtifact})('${canary}')</script>`,
    })
    const artifactReport = await showProbe(page, artifact?.previewUrl, acceptArtifactReport)
    const panel = await page.invoke('mcpPanelRegister', {
      namespace: 'github',
      panelId: 'pr-card',
      title: 'PR Card',
      htmlBody: `<script>(${probeFromPanel})()</script>`,
    })
    return { artifactReport, mcpReport: await showProbe(page, panel?.frameUrl, acceptPanelMessage) }
  } finally {
    await page.run(`localStorage.removeItem('${canary}')`)
  }
}

export function isIsolated({ artifactReport, mcpReport }: IsolationReport): boolean {
  const seen = recordOf(recordOf(mcpReport.envelope)?.params)
  const has = (report: JsonRecord | undefined, value: boolean, names: readonly string[]) =>
    names.every((name) => report?.[name] === value)
  return (
    has(artifactReport, false, ['hasDesktopCompatBridge', 'hasVantrelDesktop']) &&
    has(artifactReport, true, ['parentDomBlocked', 'storageBlocked', 'networkBlocked']) &&
    mcpReport.ok === true &&
    has(seen, false, ['hasProcess', 'hasRequire', 'hasDesktopCompatBridge', 'droppedObj', 'droppedHuge'])
  )
}

/** Loads a probe and gives the first thing from its frame that `accept`, an expression of the page, makes a report of. */
async function showProbe(page: SmokePage, url: unknown, accept: string): Promise<JsonRecord> {
  const address = textOf(url)
  if (!address) return { timeout: true }
  const report = await page.run<unknown>(`new Promise((resolve) => {
    const accept = ${accept}
    const frame = document.createElement('iframe')
    const settle = (report) => {
      removeEventListener('message', hear)
      clearTimeout(limit)
      frame.remove()
      resolve(report)
    }
    const hear = async (event) => {
      const report = event.source === frame.contentWindow && (await accept(event))
      if (report) settle(report)
    }
    const limit = setTimeout(settle, ${patienceMs}, { timeout: true })
    addEventListener('message', hear)
    frame.hidden = true
    frame.sandbox = 'allow-scripts'
    frame.src = ${JSON.stringify(toBrowserUrl(address))}
    document.body.append(frame)
  })`)
  return recordOf(report) ?? { timeout: true }
}

const acceptArtifactReport = `({ data }) => {
  try {
    const report = JSON.parse(data)
    return report?.probe === 'vx_artifact' && report
  } catch {}
}`

const acceptPanelMessage = `async ({ data, origin }) => {
  const said = { origin, verifiedFrameSource: true, payload: data }
  const { ok, verdict } = await desktopCompatBridge.invokeIde('mcpPanelValidatePostMessage', said)
  return ok && verdict
}`

/**
 * Runs in the document of an agent. That a request fails says nothing on a computer without a network, so it is the
 * policy that has to refuse it. The address exists nowhere.
 */
const probeFromArtifact = `async (canary) => {
  const isRefused = (attempt) => {
    try {
      attempt()
      return false
    } catch {
      return true
    }
  }
  const networkBlocked = await new Promise((resolve) => {
    document.addEventListener('securitypolicyviolation', () => resolve(true), { once: true })
    const giveUp = () => setTimeout(resolve, 1000, false)
    fetch('https://outside.invalid/').then(giveUp, giveUp)
  })
  const report = {
    probe: 'vx_artifact',
    hasDesktopCompatBridge: typeof desktopCompatBridge !== 'undefined',
    hasVantrelDesktop: typeof VantrelDesktop !== 'undefined',
    parentDomBlocked: isRefused(() => parent.document.cookie),
    storageBlocked: isRefused(() => localStorage.getItem(canary)),
    networkBlocked,
  }
  parent.postMessage(JSON.stringify(report), '*')
}`

/** Runs in the panel of a tool server. */
const probeFromPanel = `() => {
  const params = {
    hasProcess: typeof process !== 'undefined',
    hasRequire: typeof require !== 'undefined',
    hasDesktopCompatBridge: typeof desktopCompatBridge !== 'undefined',
    droppedObj: vxMcpBridge.send({ bad: 1 }),
    droppedHuge: vxMcpBridge.send('x'.repeat(300000)),
  }
  vxMcpBridge.send(JSON.stringify({ jsonrpc: '2.0', id: 7, method: 'mcp.probe', params }))
}`
