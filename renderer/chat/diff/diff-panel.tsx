/*
 * Holds the panel's own state, answers its messages and draws toolbar, find bar and file cards.
 * What is compared with what is not decided here: a choice of source, base, commit, turn or
 * repository leaves as an event, and the parent is to pass new props. The view and the stepping of
 * the search both derive the matches from the visible files and the query, so the model keeps just
 * an index. Two ports reach outside the drawing, one for the find shortcut and one for scrolling
 * to the active match.
 */
import { component, derive, focus, Port, port, set } from '#platform/page/index.ts'
import { typedKey } from '#shared/text/typed-key.ts'
import type { DiffFile } from '../../session/workspace.ts'
import { DiffControls, isAllCollapsed } from './diff-controls.tsx'
import { DiffFileCard } from './diff-file-card.tsx'
import { DiffFindBar } from './diff-find-bar.tsx'
import { DiffSourceBar } from './diff-source-bar.tsx'
import { isTestPath } from './file-purpose.ts'
import { diffFindMatches, type FindMatch, searchedText } from './patch-lines.ts'
import { commentOf, draftOn } from './review.ts'
import { type DiffPanelShape, Event, Msg } from './shape.ts'
import './diff-panel.css'

/**
 * The changes of a workspace, file by file, to be read, searched and commented on. Whoever shows it reads the changes and
 * answers its events with others.
 */
export const DiffPanel = component<DiffPanelShape>('DiffPanel', {
  init: () => ({
    layout: 'unified',
    hideTests: false,
    findOpen: false,
    findQuery: '',
    activeMatchIdx: 0,
    collapsedPaths: [],
    draftComment: null,
    savedComments: [],
    nextCommentSeq: 1,
  }),
  update: {
    // Lines of other changes have other numbers.
    SelectedSource: (model, source) => [set(model, { draftComment: null }), Event.ChangedSource(source)],
    ChangedBaseRef: (model, base) => [set(model, { draftComment: null }), Event.SelectedBaseRef(base)],
    ChangedCommit: (model, commit) => [set(model, { draftComment: null }), Event.SelectedCommit(commit)],
    ChangedTurn: (model, turn) => [set(model, { draftComment: null }), Event.SelectedTurn(turn)],
    ChangedRepo: (model, repo) => [set(model, { draftComment: null }), Event.SelectedRepo(repo)],

    ToggledLayout: (model) => set(model, { layout: model.layout === 'unified' ? 'split' : 'unified' }),
    // The setting lives with the parent, so the model stays as it is and the event carries the
    // value asked for. A setting left out counts as off and asks for true.
    ToggledWhitespace: (model, _, { ignoreWhitespace }) => [
      model,
      Event.ToggledIgnoreWhitespace({ ignoreWhitespace: !ignoreWhitespace }),
    ],
    ToggledHideTests: (model) => set(model, { hideTests: !model.hideTests }),
    ToggledFileCollapse: (model, { path }) => {
      const { collapsedPaths: paths } = model
      return set(model, {
        collapsedPaths: paths.includes(path) ? paths.filter((one) => one !== path) : [...paths, path],
      })
    },
    // Replaces the whole list: either nothing stays collapsed, or exactly the paths that came with
    // the message.
    ToggledAllCollapse: (model, { allPaths }) =>
      set(model, { collapsedPaths: isAllCollapsed(allPaths, model.collapsedPaths) ? [] : allPaths }),

    // The name must be the one the view hands to the input with ref('find'). If the bar is already
    // open, this just asks for focus again.
    OpenedFind: (model) => [set(model, { findOpen: true }), focus('find')],
    ClosedFind: (model) => set(model, { findOpen: false, findQuery: '', activeMatchIdx: 0 }),
    // Another query has other matches, so the search starts again at the first.
    UpdatedFindQuery: (model, { value }) => set(model, { findQuery: value, activeMatchIdx: 0 }),
    // Must count the same list as the view, or the index would point at another line. The length
    // is added before the remainder because % keeps a minus sign: from 0 back among 3 matches is
    // (0 - 1 + 3) % 3 = 2. Without matches the index is 0, as a remainder by 0 would be NaN.
    SteppedFind: (model, { delta }, { files }) => {
      const { length } = diffFindMatches(visibleFiles(files, model.hideTests), model.findQuery)
      return set(model, { activeMatchIdx: length === 0 ? 0 : (model.activeMatchIdx + delta + length) % length })
    },

    // Whether the draft grows or is replaced is up to draftOn; a replaced draft loses its text.
    ClickedDiffLine: (model, line) => [
      set(model, { draftComment: draftOn(line, model.draftComment) }),
      focus('comment'),
    ],
    // Text that arrives after the draft has gone is ignored instead of reviving it.
    UpdatedDraftText: (model, { value }) =>
      model.draftComment ? set(model, { draftComment: { ...model.draftComment, text: value } }) : model,
    CancelledDraft: (model) => set(model, { draftComment: null }),
    // Without a draft, or with one of nothing but spaces, the model comes back unchanged, so a
    // blank draft stays open. Otherwise the comment is both kept for display and sent to the
    // parent.
    SubmittedDraft: (model, _, __, { now }) => {
      const { draftComment, nextCommentSeq, savedComments } = model
      // The sequence number keeps ids apart even when two comments are saved in the same
      // millisecond. It isn't lowered when a comment is removed.
      const comment = draftComment && commentOf(draftComment, `drc_${nextCommentSeq}_${now.toString(36)}`)
      if (!comment) return model
      const saved = { savedComments: [...savedComments, comment], nextCommentSeq: nextCommentSeq + 1 }
      return [set(model, { draftComment: null, ...saved }), Event.AddedReviewComment({ chip: comment })]
    },
    RemovedSavedComment: (model, { id }) =>
      set(model, { savedComments: model.savedComments.filter((comment) => comment.id !== id) }),
    ClickedOpenFile: (model, file) => [model, Event.RequestedOpenFile(file)],
  },
  view: ({ model, props, send, ref }) => {
    const { findOpen, findQuery, collapsedPaths, draftComment } = model
    const { diffSource = 'uncommitted', testId = 'diff-panel' } = props
    const files = visibleFiles(props.files, model.hideTests)
    const matches = diffFindMatches(files, findQuery)
    // Hiding tests can shorten the list without touching the index, so the remainder brings it
    // back into range: index 2 among 2 matches shows the first. Without matches the remainder is
    // NaN and nothing is active.
    const active = matches[model.activeMatchIdx % matches.length]
    return (
      <Port of={ModFShortcut} on={() => send(Msg.OpenedFind())}>
        <div class="vx-diff-panel" data-diff-source={diffSource} data-diff-layout={model.layout} data-testid={testId}>
          <div class="vx-diff-toolbar">
            <DiffSourceBar props={props} send={send} />
            <DiffControls files={files} model={model} props={props} send={send} />
          </div>
          {findOpen && (
            <DiffFindBar
              query={findQuery}
              position={active ? matches.indexOf(active) + 1 : 0}
              count={matches.length}
              inputRef={ref('find')}
              send={send}
            />
          )}
          {props.loading ? (
            <div class="vx-diff-skeleton" role="status" aria-label="Loading" />
          ) : files.length === 0 ? (
            <p class="vx-diff-empty" data-testid="diff-panel-empty">
              {emptyText(props)}
            </p>
          ) : (
            <Port of={ShowMatch} args={{ match: active }}>
              <div class="vx-diff-files">
                {files.map((file, index) => (
                  <DiffFileCard
                    key={`${index}-${file.path}`}
                    file={file}
                    split={model.layout === 'split'}
                    collapsed={collapsedPaths.includes(file.path)}
                    wanted={findOpen ? searchedText(findQuery) : ''}
                    activeMatch={active?.path === file.path ? active.index : null}
                    draft={draftComment?.path === file.path ? draftComment : null}
                    comments={model.savedComments}
                    commentRef={ref('comment')}
                    onMessage={send}
                  />
                ))}
              </div>
            </Port>
          )}
        </div>
      </Port>
    )
  },
})

const visibleFiles = derive((files: readonly DiffFile[], hideTests: boolean) =>
  hideTests ? files.filter(({ path }) => !isTestPath(path)) : files,
)

/**
 * Reached when no file is visible. It looks at the unfiltered files, so if there are some, hiding
 * the tests has removed them all.
 */
function emptyText({ files, unavailableReason }: DiffPanelShape['props']): string {
  if (unavailableReason === 'sandbox_not_hydrated') return 'Send a prompt first.'
  return files.length > 0 ? 'Only tests changed.' : 'No changes.'
}

/** Finds in the changes instead of the page, unless the person is in another part of it. */
const ModFShortcut = port<void>('diff-panel/ModFShortcut', (panel, _, emit) => {
  const find = (event: KeyboardEvent) => {
    if (!(event.metaKey || event.ctrlKey) || typedKey(event).toLowerCase() !== 'f') return
    const { activeElement, body, documentElement } = document
    // Browsers report the body or the root element, or null, when nothing has focus; the shortcut
    // then belongs to the panel.
    const isElsewhere = activeElement && activeElement !== body && activeElement !== documentElement
    if (isElsewhere && !panel.contains(activeElement)) return
    // Comes after the checks, so that the browser's own search still opens when the focus is
    // elsewhere.
    event.preventDefault()
    emit()
  }
  addEventListener('keydown', find)
  // Needs the very function that was added, or the listener would outlive the panel.
  return { detach: () => removeEventListener('keydown', find) }
})

/** Brings the match that the search has led to into sight. */
const ShowMatch = port<never, { match: FindMatch | undefined }>('diff-panel/ShowMatch', (files) => ({
  // Goes by the attribute in the drawn lines, not by the match that is passed in. Nothing scrolls
  // when no line carries it.
  change: () => files.querySelector('[data-active-match]')?.scrollIntoView({ block: 'center' }),
}))
