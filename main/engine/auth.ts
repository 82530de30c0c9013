import type { EngineHostContext } from './context.ts'

/** Blank is the same as none. */
export function setAuthHeader(ctx: EngineHostContext, header: string | null | undefined): void {
  ctx.authHeader = header?.trim() || null
}

/** Asks the account for a header that is still good, and keeps it. An account without one leaves the old header. */
export async function refreshAuthHeader(
  ctx: EngineHostContext,
  options: { readonly force: boolean },
): Promise<string | null> {
  const header = (await ctx.options.refreshAuthHeader?.(options)) ?? null
  if (header?.trim()) setAuthHeader(ctx, header)
  return header
}
