import type { ContextState } from '../core/harness-session.ts'

/**
 * What has changed around a session since its system text was written. The text stays as it is, so that the provider still
 * knows it; the news go below the newest message. "" when there are none.
 */
export function buildContextDeltas(before: ContextState, now: ContextState): string {
  const sections = [
    changed(before.activeMemory, now.activeMemory, 'verified_memory', (text) => text || noMemory),
    changed(
      before.pinnedContext,
      now.pinnedContext,
      'pinned_context',
      (text) => `# Pinned Context & Active Instructions\n${text || '(pinned context cleared)'}`,
    ),
    changed(before.timezone, now.timezone, 'timezone', (text) =>
      text ? `Local timezone updated: ${text} (replaces ${before.timezone.trim() || 'previous timezone'}).` : '',
    ),
    changed(before.date, now.date, 'date', (text) => `Today's date is now: ${text}`),
    changed(
      before.dynamicCatalog,
      now.dynamicCatalog,
      'dynamic_tool_catalog',
      (text) =>
        `<dynamic_tool_catalog_update>\n${text || '(all dynamic tool namespaces disconnected)'}\n</dynamic_tool_catalog_update>`,
    ),
  ].filter((section) => section?.text)
  if (sections.length === 0) return ''
  return [
    '<system-reminder>',
    `<context_delta sections="${sections.map((section) => section?.name).join(',')}">`,
    'The following session context sections changed since session start and supersede earlier values:',
    '',
    sections.map((section) => section?.text).join('\n\n'),
    '</context_delta>',
    '</system-reminder>',
  ].join('\n')
}

const noMemory = '# Active Verified Memory Facts\n(all prior verified memory facts in this scope were cleared)'

function changed(before = '', now = '', name: string, render: (text: string) => string) {
  return before.trim() === now.trim() ? undefined : { name, text: render(now.trim()) }
}
