/*
 * Answers the page's host calls by name and sends it events, with a cloud conversation as the
 * workspace. invokeIde finds the method in a map built once by the constructor; file and git
 * methods go on to CloudWorkspace, side questions and summaries to the model functions, and
 * settings and permissions to storage. Events reach the page through the listeners of onIdeEvent.
 * The session id lives in the workspace alone, and methods read it there, so setActiveConversation
 * and session events move them all.
 */
import { noUsage, type SessionUsage } from '#shared/contracts/turn-stats.ts'
import type { SavedPermission } from '#shared/ipc/calls/permissions.ts'
import type { PageMessage } from '#shared/ipc/events.ts'
import type { IdeInvokeResult } from '#shared/ipc/invoke.ts'
import { type JsonRecord, listOf, numberOf, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { AGENT_TAVIK_MODEL_OPTION_ID } from '#shared/models/model-ids.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import type { IdeBridge } from '../../host-bridge/host-globals.ts'
import { builtinModelCatalog } from '../records/builtin-models.ts'
import { cloudErrorMessage, isGood, type RequestJson, toldBy } from './cloud-call.ts'
import { CloudWorkspace, failed } from './cloud-workspace.ts'
import { compactConversationSummary, type ExcerptBounds, requestSideQuestion } from './inference.ts'
import { buildTranscriptMarkdown, type RecentTool, recentToolsOf, type TranscriptMessage } from './transcript.ts'
import {
  acceptedChanges,
  readSavedPermission,
  storedPreferences,
  type WebIdePreferences,
} from './web-ide-preferences.ts'

export interface WebIdeHostInfo {
  readonly platform: string
  readonly appLabel: string
  readonly version: string
  readonly buildNumber: string
  readonly channel: string
  readonly mcpConfigPath: string
  readonly origin?: string
  readonly apiOrigin?: string
  readonly diagnosticsFilename?: string
  readonly sharePlatformLabel?: string
}

/** What the adapter can use of what shows the page. What is missing, it does without. */
export interface WebIdeOptions {
  readonly request: RequestJson
  readonly prefsStorageKey: string
  readonly permsStorageKey: string
  /**
   * Asked again at each use, so the host may change its answers over time.
   */
  readonly getHostInfo: () => WebIdeHostInfo
  /** Null keeps nothing. */
  readonly storage: Pick<Storage, 'getItem' | 'setItem'> | null
  readonly copyClipboard: (text: string) => Promise<boolean>
  /**
   * If it is missing, changed settings are still kept in storage; just the message to the host
   * falls away.
   */
  readonly postAppNative?: (message: PageMessage) => void
  readonly onHaptic?: (kind: 'light' | 'medium' | 'selection') => void
  /** Whether it was saved. */
  readonly downloadFile?: (name: string, text: string) => boolean
  /**
   * Its presence decides how diagnostics leave the page: with it the download is not tried, and
   * the clipboard is the second way.
   */
  readonly shareText?: (title: string, text: string) => Promise<unknown>
  readonly onCheckUpdate?: () => void
  /**
   * Without it there is no ideLogout method, and a call to that name gets the answer for
   * unsupported ones.
   */
  readonly onLogout?: () => Promise<void>
  readonly unsupportedMethodLabel?: string
  readonly btwSystemPrompt?: string
  readonly compactExcerpt?: ExcerptBounds
  readonly initialConversationId?: string
  /** Tells the host the stored settings at once. */
  readonly syncPrefsOnBoot?: boolean
}

/**
 * The tools are held newest first and number at most 20, so cutting to the first 15 leaves out the
 * oldest.
 */
const MOST_EXPORTED_TOOLS = 15
const OUTPUT_LIMIT = 65_536

/**
 * The fixed entry leads, and the catalog adds those whose id has the prefix below. They take their
 * context size from the catalog but share one output limit.
 */
const modelOptions = [
  { id: AGENT_TAVIK_MODEL_OPTION_ID, name: 'Agent Tavik', contextLimit: 262_144, outputLimit: 32_768 },
  ...builtinModelCatalog.vantrel
    .filter(({ id }) => id.startsWith('google/gemini-4-'))
    .map(({ contextWindow, id, label }) => ({
      id,
      name: label,
      contextLimit: contextWindow,
      outputLimit: OUTPUT_LIMIT,
    })),
]

/**
 * Refused by name in invokeIde with a text that says where they do work, instead of the general
 * one for unknown methods.
 */
const onlyOnDesktop = ['ideNewWindow', 'ideOpenConfig', 'ideRevealPath', 'ideOpenInApp', 'ideSwitchFolder']
/**
 * These have no counterpart here, as the workspace's changes are committed together; the answer
 * points to the commit.
 */
const doneByCommit = [
  ...['ideGitStage', 'ideGitUnstage', 'ideGitStageAll', 'ideGitUnstageAll'],
  ...['ideGitDiscard', 'ideGitInit'],
]

/**
 * What the page sends is untyped, so each method reads its own fields from the record and checks
 * them.
 */
type Method = (said: JsonRecord) => IdeInvokeResult | Promise<IdeInvokeResult>

/**
 * Answers the questions that the page has for its host, where it has none: the workspace is that of a conversation in the
 * cloud, and the settings lie in the browser.
 */
export class WebIdeAdapter implements IdeBridge {
  readonly #options: WebIdeOptions
  readonly #workspace: CloudWorkspace
  readonly #listeners = new Set<(event: unknown) => void>()
  readonly #methods: ReadonlyMap<string, Method>
  /**
   * Replaced as a whole on each change, never altered in place, so a result already handed to the
   * page stays as it was.
   */
  #prefs: WebIdePreferences
  #permissions: readonly SavedPermission[]
  #transcript: readonly TranscriptMessage[] = []
  /**
   * Derived from the transcript and set along with it in setTranscriptMessages, so the two must
   * not be changed apart.
   */
  #recentTools: readonly RecentTool[] = []
  #usage: SessionUsage

  constructor(options: WebIdeOptions) {
    const { initialConversationId = '', permsStorageKey, postAppNative, prefsStorageKey, request } = options
    // Has to come first: the reads of storage below go through #options, and so does #makeMethods.
    this.#options = options
    this.#workspace = new CloudWorkspace(request, initialConversationId.trim())
    this.#prefs = storedPreferences(this.#read(prefsStorageKey))
    this.#permissions = listOf(this.#read(permsStorageKey), readSavedPermission)
    // Needs the workspace and the settings from the lines above. The counts begin with those of
    // noUsage.
    this.#usage = { sessionId: this.#workspace.sessionId, model: this.#prefs.selectedModel, ...noUsage }
    // A map finds none but the names put in. A plain object would also answer to inherited ones
    // such as 'constructor'.
    this.#methods = new Map(Object.entries(this.#makeMethods()))
    if (options.syncPrefsOnBoot) {
      // Lets a host that has just started take over the stored model and approval setting, without
      // the page changing anything first.
      postAppNative?.({ method: 'setModel', model: this.#prefs.selectedModel })
      postAppNative?.({ method: 'setGated', gated: this.#prefs.interactiveApprovals })
    }
  }

  get platform(): string {
    return this.#options.getHostInfo().platform
  }

  /**
   * The two lists of refused names are checked before the map. Being async, it turns an error
   * thrown by a plain method into a rejected promise, so callers have one way to handle both.
   */
  async invokeIde(method: string, said: JsonRecord = {}): Promise<IdeInvokeResult> {
    if (doneByCommit.includes(method)) {
      return failed('Cloud sessions commit workspace changes directly via the Commit bar.')
    }
    if (onlyOnDesktop.includes(method)) return failed('This action is only available on Vantrel Desktop.')
    const answer = this.#methods.get(method)
    return answer ? answer(said) : this.#unsupported(method)
  }

  /**
   * A field and not a method, so it can be passed on alone and keep its this. Adding the same
   * listener twice keeps one entry, and either returned function removes it.
   */
  readonly onIdeEvent = (listener: (event: unknown) => void): (() => void) => {
    this.#listeners.add(listener)
    return () => this.#listeners.delete(listener)
  }

  /** The page shows another conversation, or none. */
  setActiveConversation(given: string): void {
    const id = given.trim()
    // The same id again does nothing, which spares the git state from being cleared and read anew
    // whenever the page repeats itself.
    if (id === this.#workspace.sessionId) return
    this.#workspace.enter(id)
    this.#usage = { ...this.#usage, sessionId: id }
    if (!id) return
    // Not waited for, so the page can switch at once. By the time the state is read another
    // conversation may be active, and the event for this one is then dropped.
    void this.#workspace.refreshGit().then(() => {
      if (id === this.#workspace.sessionId) this.#tell({ kind: 'git', snapshot: this.#git })
    })
  }

  setTranscriptMessages(messages: readonly TranscriptMessage[]): void {
    this.#transcript = messages
    // Worked out once per change, so that later questions about the state needn't walk through the
    // messages again.
    this.#recentTools = recentToolsOf(messages)
    this.#tell({ kind: 'diagnostics', diagnostics: this.#diagnostics })
  }

  /** Takes the place of the one with its id. */
  appendTranscriptMessage(message: TranscriptMessage): void {
    // A known message is replaced where it stands, which keeps the order while an answer grows; an
    // unknown id goes to the end. Both ways pass through setTranscriptMessages, so the tools and
    // the listeners follow.
    const isKnown = this.#transcript.some(({ id }) => id === message.id)
    this.setTranscriptMessages(
      isKnown
        ? this.#transcript.map((known) => (known.id === message.id ? message : known))
        : [...this.#transcript, message],
    )
  }

  /** Something that happened outside the page. */
  pushExternalIdeEvent(event: JsonRecord): void {
    const usage = recordOf(event.usage)
    if (event.kind === 'session') {
      // Without an id in the event the current one stays. Only the ids move here: the git state is
      // kept, and no listener is told.
      const sessionId = trimmedTextOf(event.sessionId) ?? this.#workspace.sessionId
      this.#workspace.sessionId = sessionId
      this.#usage = { ...this.#usage, sessionId }
    } else if (event.kind === 'usage' && usage) {
      // A usage event without a usage record doesn't come here; it falls through to the last
      // branch and is passed on as it is.
      this.#usage = this.#usageWith(usage)
      this.#tell({ kind: 'usage', usage: this.#usage })
    } else if (event.kind === 'cwd') {
      const cwd = trimmedTextOf(event.cwd)
      // A blank folder is dropped without an event, so the known one stays.
      if (!cwd) return
      this.#workspace.cwd = cwd
      this.#tell({ kind: 'cwd', cwd })
    } else {
      // A question of the agent waits for the person, so the host may make it felt. The event
      // itself goes on unchanged, as does any other kind not handled above.
      if (event.kind === 'permission_asked') this.#options.onHaptic?.('medium')
      this.#tell(event)
    }
  }

  dispose(): void {
    // No event reaches the page after this. Methods can still be called, and requests under way
    // run to their end.
    this.#listeners.clear()
  }

  /**
   * Runs once, in the constructor. The options and the workspace are fixed by then and can be
   * captured here; settings, permissions and usage change later and are read through this at each
   * call.
   */
  #makeMethods(): Readonly<Record<string, Method>> {
    const { getHostInfo, onCheckUpdate, onHaptic, onLogout, request } = this.#options
    const workspace = this.#workspace
    /** Lets the person feel that it is done. */
    const felt =
      (work: Method, kind: 'light' | 'medium' = 'light'): Method =>
      async (said) => {
        // The haptic waits for the result and comes only if it is ok, so a failed save or commit
        // is not felt as done.
        const result = await work(said)
        if (result.ok) onHaptic?.(kind)
        return result
      }
    const setPrefs: Method = (said) => this.#setPrefs(said)
    const listServers: Method = async () => {
      const told = toldBy(await request('GET', '/api/runtimes'))
      // The first of label, name and id that holds text becomes the name, so a runtime with just
      // an id is listed under that.
      const runtimes = listOf(told?.runtimes, recordOf).map(({ id, label, lastError, name, status }) => ({
        name: [label, name, id].find((text) => textOf(text)) ?? 'runtime',
        status: textOf(status) ?? 'connected',
        error: textOf(lastError) ?? '',
      }))
      // Put ahead of the runtimes with a fixed status; the request above has no part in it.
      const own = { name: 'vantrel-cloud-mcp', status: 'connected', error: '' }
      return { ok: true, servers: [own, ...runtimes], configPath: getHostInfo().mcpConfigPath }
    }
    return {
      ideGetState: () => this.#state(),
      idePreviewTheme: ({ colorTheme }) => {
        // A preview goes to the host and is not stored. A blank theme posts nothing, yet the
        // answer is still ok.
        const theme = trimmedTextOf(colorTheme)
        if (theme) this.#options.postAppNative?.({ method: 'previewColorTheme', colorTheme: theme })
        return { ok: true }
      },
      ideSetPrefs: setPrefs,
      ideSetPreferences: setPrefs,

      // Here and below, a value that isn't text becomes '', which leaves it to the workspace to
      // take it as the root or refuse it.
      ideListDir: ({ relDir }) => workspace.listDir(textOf(relDir) ?? ''),
      // A missing limit is passed as 0, which searchFiles takes as its usual 30.
      ideSearchFiles: ({ limit, query }) => workspace.searchFiles(textOf(query) ?? '', numberOf(limit) ?? 0),
      ideReadFile: ({ relPath }) => workspace.readFile(textOf(relPath) ?? ''),
      ideWriteFile: felt(({ content, relPath }) => workspace.writeFile(textOf(relPath) ?? '', textOf(content) ?? '')),
      ideGitStatus: async () => {
        // The returned snapshot is not used, since it holds the patches. The answer goes through
        // #git, which leaves them out.
        await workspace.refreshGit()
        return { ok: true, git: this.#git }
      },
      ideGitDiff: ({ path }) => workspace.diff(textOf(path) ?? ''),
      ideGitWorktrees: async () => {
        // Needed first, because branches and worktrees are fields that the refresh fills as it
        // goes.
        await workspace.refreshGit()
        return { ok: true, branches: workspace.branches, worktrees: workspace.worktrees }
      },
      ideGitSwitchBranch: felt(({ branch }) =>
        workspace.changeBranch(textOf(branch) ?? '', { action: 'switch_branch' }, 'Branch switch failed'),
      ),
      ideGitCreateWorktree: felt(({ branch }) => {
        // A worktree is made by creating a branch with this flag, so it shares the checks of
        // changeBranch: no session or a blank name is refused.
        const change = { action: 'create_branch', useWorktree: true }
        return workspace.changeBranch(textOf(branch) ?? '', change, 'Worktree creation failed')
      }),
      ideGitCommit: felt(({ message }) => workspace.commit(textOf(message) ?? ''), 'medium'),

      ideAskBtw: felt(({ question }) =>
        requestSideQuestion(textOf(question) ?? '', request, this.#options.btwSystemPrompt),
      ),
      ideForkSession: felt(() => this.#fork()),
      ideRevertSession: felt(({ files }) => this.#revert(files === true), 'medium'),
      ideCompactSession: felt(() => this.#compact()),
      // The two exports are not wrapped in felt; they call the haptics themselves, and which way
      // the text went decides whether they do.
      ideExportTranscript: () => this.#exportTranscript(),
      ideExportDiagnostics: () => this.#exportDiagnostics(),

      ideReplyPermission: felt((said) => this.#replyPermission(said)),
      ideSavedPermissions: () => ({ ok: true, permissions: this.#permissions }),
      ideRemovePermission: ({ id }) => {
        // An id that isn't there removes nothing, and the answer is ok all the same with the full
        // list.
        this.#keepPermissions(this.#permissions.filter((permission) => permission.id !== id))
        return { ok: true, permissions: this.#permissions }
      },
      ideMcpStatus: listServers,
      ideMcpToggle: listServers,
      ideCheckUpdate: felt(() => {
        onCheckUpdate?.()
        return { ok: true }
      }),
      ...(onLogout && {
        // The method exists only if the host can log out. Here the haptic comes before the work
        // and doesn't depend on how it ends.
        ideLogout: async () => {
          onHaptic?.('medium')
          await onLogout()
          return { ok: true }
        },
      }),
    }
  }

  /**
   * The patches can be large and the page asks for them one by one through ideGitDiff, so the
   * state and the events go without them.
   */
  get #git() {
    const { patches: _, ...shown } = this.#workspace.git
    return shown
  }

  get #diagnostics() {
    return { usage: this.#usage, recentTools: this.#recentTools }
  }

  async #state(): Promise<IdeInvokeResult> {
    const { buildNumber, channel, platform, version } = this.#options.getHostInfo()
    await this.#workspace.refreshGit()
    // Taken after the wait: the refresh puts new values into these fields, and copies taken
    // earlier would be out of date.
    const { branches, cwd, worktrees } = this.#workspace
    return {
      ok: true,
      platform,
      cwd,
      prefs: this.#prefs,
      models: modelOptions,
      externalApps: [],
      git: this.#git,
      branches,
      worktrees,
      diagnostics: this.#diagnostics,
      version,
      buildNumber,
      channel,
      // The desktop tells here what it runs on.
      versions: { shell: '', runtime: '', engine: '' },
    }
  }

  /**
   * Applies the accepted changes to usage, host, memory and storage, in that order. Fields that
   * acceptedChanges doesn't return keep their former value.
   */
  #setPrefs(said: JsonRecord): IdeInvokeResult {
    const { onHaptic, postAppNative, prefsStorageKey } = this.#options
    const changes = acceptedChanges(said)
    const { colorTheme, interactiveApprovals: gated, selectedModel: model } = changes
    // Each posted setting has its own haptic, so a change of model and theme in one call gives two
    // messages and two haptics. The haptic comes even if there is no host to post to.
    const post = (message: PageMessage) => {
      postAppNative?.(message)
      onHaptic?.('selection')
    }
    if (model !== undefined) {
      this.#usage = { ...this.#usage, model }
      post({ method: 'setModel', model })
    }
    if (colorTheme !== undefined) post({ method: 'setColorTheme', colorTheme })
    // Compared with undefined because false is a real value here: turning the approvals off has to
    // reach the host too.
    if (gated !== undefined) post({ method: 'setGated', gated })
    this.#prefs = { ...this.#prefs, ...changes }
    this.#write(prefsStorageKey, this.#prefs)
    return { ok: true, prefs: this.#prefs }
  }

  async #fork(): Promise<IdeInvokeResult> {
    const { sessionId } = this.#workspace
    if (!sessionId) return failed('No active Cloud session to fork.')
    const answer = await this.#options.request('POST', this.#workspace.sessionPath('fork'), {})
    if (!isGood(answer)) return failed(cloudErrorMessage(answer, 'Fork failed'))
    const told = answer.json
    // The new id may stand in one of four places, and the first that is neither undefined nor null
    // is taken. An id made for the fork goes before sessionId and id, which are more general.
    const forked = [told?.forkedSessionId, recordOf(told?.conversation)?.id, told?.sessionId, told?.id]
    const id = textOf(forked.find((value) => value !== undefined && value !== null))
    // The fork has succeeded even if no id can be read. The current session is then returned, with
    // a notice that names no id.
    return id
      ? { ok: true, sessionId: id, notice: `Forked session (${id.slice(0, 12)})` }
      : { ok: true, sessionId, notice: 'Forked session.' }
  }

  /**
   * The caller passes true only for a files value of exactly true, so a text such as 'true' leaves
   * the files alone.
   */
  async #revert(restoreFiles: boolean): Promise<IdeInvokeResult> {
    if (!this.#workspace.sessionId) return failed('No active Cloud session to revert.')
    const answer = await this.#options.request('POST', this.#workspace.sessionPath('rewind'), { restoreFiles })
    return isGood(answer)
      ? { ok: true, notice: 'Reverted last Cloud turn.' }
      : failed(cloudErrorMessage(answer, 'Revert failed'))
  }

  async #compact(): Promise<IdeInvokeResult> {
    const { compactExcerpt, copyClipboard, request } = this.#options
    const summary = await compactConversationSummary(this.#transcript, request, compactExcerpt)
    if (!summary.ok) return summary
    // A refused copy doesn't make the call fail: the summary is in the result either way, and just
    // the notice changes.
    const isCopied = await copyClipboard(summary.summary)
    return { ...summary, notice: `Generated concise handoff summary${isCopied ? ' and copied it to clipboard' : ''}.` }
  }

  async #exportTranscript(): Promise<IdeInvokeResult> {
    const { copyClipboard, onHaptic, shareText } = this.#options
    if (this.#transcript.length === 0) return failed('No conversation messages to copy yet.')
    const text = buildTranscriptMarkdown(this.#workspace.sessionId, this.#prefs.selectedModel, this.#transcript)
    // The clipboard is tried first, and the share sheet is opened only if that was refused.
    // Without a sheet the refusal is the result.
    if (await copyClipboard(text)) {
      onHaptic?.('light')
      return { ok: true, notice: 'Copied conversation Markdown to clipboard.' }
    }
    if (!shareText) return failed('Clipboard permission unavailable.')
    // Whoever closes the sheet has not failed.
    await shareText('Vantrel Transcript.md', text).catch(() => {})
    return { ok: true, notice: `Opened ${this.#shareLabel} Share Sheet for transcript Markdown.` }
  }

  async #exportDiagnostics(): Promise<IdeInvokeResult> {
    const { copyClipboard, downloadFile, getHostInfo, onHaptic, shareText } = this.#options
    const { apiOrigin, appLabel, buildNumber, diagnosticsFilename, origin, version } = getHostInfo()
    // JSON leaves out fields that are undefined, so an empty build number or a missing apiOrigin
    // doesn't appear in the text at all.
    const bundle = {
      app: appLabel,
      version,
      build: buildNumber || undefined,
      origin,
      apiOrigin,
      model: this.#prefs.selectedModel,
      interactiveApprovals: this.#prefs.interactiveApprovals,
      activeSessionId: this.#workspace.sessionId,
      workspaceCwd: this.#workspace.cwd,
      usage: this.#usage,
      recentTools: this.#recentTools.slice(0, MOST_EXPORTED_TOOLS),
      exportedAt: new Date().toISOString(),
    }
    const text = JSON.stringify(bundle, null, 2)
    if (shareText) {
      const sharing = shareText(`${appLabel} Diagnostics`, text)
      // A rejected share becomes false, and the code goes on to the clipboard below instead of
      // ending here.
      const isShared = await sharing.then(
        () => true,
        () => false,
      )
      if (isShared) {
        onHaptic?.('light')
        return { ok: true, notice: `Opened ${this.#shareLabel} Share Sheet for diagnostics bundle.` }
      }
    } else {
      const name = diagnosticsFilename ?? 'vantrel-web-diagnostics.json'
      // A missing downloadFile counts like one that returns false: both lead on to the clipboard.
      if (downloadFile?.(name, text)) return { ok: true, notice: `Downloaded ${name}.` }
    }
    if (await copyClipboard(text)) return { ok: true, notice: 'Copied diagnostics JSON to clipboard.' }
    return failed(shareText ? 'Could not share or copy diagnostics.' : 'Could not export diagnostics bundle.')
  }

  get #shareLabel(): string {
    const { appLabel, sharePlatformLabel } = this.#options.getHostInfo()
    return sharePlatformLabel ?? appLabel
  }

  /** Nothing is said of a decision that the agent never gets. */
  async #replyPermission({ action, decision, id, ...said }: JsonRecord): Promise<IdeInvokeResult> {
    const name = textOf(id) ?? ''
    // 'ticket-12' gives 12. An id such as 'perm_5' gives NaN and an empty one gives 0, and neither
    // passes the test for more than 0 below.
    const ticket = Number(name.replace(/^ticket-/, ''))
    const sessionId = textOf(said.sessionId) ?? this.#workspace.sessionId
    const isOnce = decision === undefined || decision === 'once'
    // No decision counts as once. Anything other than 'once' and 'always' is a denial, so an
    // unknown word can't grant a permission.
    const option = decision === 'always' ? 'always' : isOnce ? 'allow_once' : 'deny'
    // Without a session or a ticket number no request is made, and an 'always' is still kept
    // below.
    if (sessionId && ticket > 0) {
      const path = this.#workspace.sessionPath('approve', sessionId)
      const answer = await this.#options.request('POST', path, { ticket, answer: option !== 'deny', option })
      if (!isGood(answer)) return failed(cloudErrorMessage(answer, 'Approval reply failed'))
    }
    if (decision === 'always') {
      // Reached only if the cloud took the reply or none was sent, as a bad answer has returned by
      // then. If the action isn't text, the id of the question stands for it.
      const permission = { id: `perm_${Date.now()}`, action: textOf(action) ?? name, resource: '*' }
      this.#keepPermissions([...this.#permissions, permission])
    }
    return { ok: true }
  }

  /**
   * The one way to change the list, so that memory and storage stay in step.
   */
  #keepPermissions(permissions: readonly SavedPermission[]) {
    this.#permissions = permissions
    this.#write(this.#options.permsStorageKey, permissions)
  }

  #usageWith(told: JsonRecord): SessionUsage {
    // A count that is told replaces the old one and is not added to it; one told as something
    // other than a number becomes 0. With 100 input and 40 output tokens known, a record of just
    // inputTokens 120 gives 120 and 40.
    const count = (name: keyof typeof noUsage) => (name in told ? (numberOf(told[name]) ?? 0) : this.#usage[name])
    return {
      sessionId: textOf(told.sessionId) ?? this.#workspace.sessionId,
      model: textOf(told.model) ?? this.#prefs.selectedModel,
      inputTokens: count('inputTokens'),
      outputTokens: count('outputTokens'),
      reasoningTokens: count('reasoningTokens'),
      cacheReadTokens: count('cacheReadTokens'),
      cacheWriteTokens: count('cacheWriteTokens'),
      costUsd: count('costUsd'),
    }
  }

  #unsupported(method: string): IdeInvokeResult {
    // The label falls back to the platform's name, so the text still says which host lacks the
    // method.
    return failed(`Unsupported ${this.#options.unsupportedMethodLabel ?? this.platform} IDE method: ${method}`)
  }

  #tell(event: unknown) {
    // Each listener has its own try, so one that throws is logged and the others still get the
    // event.
    for (const hear of this.#listeners) {
      try {
        hear(event)
      } catch (error) {
        logNonFatalError('page/cloud', error, 'web-ide event')
      }
    }
  }

  #read(key: string): unknown {
    try {
      // A missing store, a missing key and broken JSON all end as null, so the readers of settings
      // and permissions have one empty case to handle.
      return JSON.parse(this.#options.storage?.getItem(key) ?? 'null')
    } catch {
      return null
    }
  }

  #write(key: string, value: unknown) {
    try {
      // Storage can throw when it is full or blocked. The new value is already in memory by then
      // and holds until the page is closed.
      this.#options.storage?.setItem(key, JSON.stringify(value))
    } catch {
      // The page goes on without it.
    }
  }
}
