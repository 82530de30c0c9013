/*
 * Declares what goes into the diff panel, what it remembers, and what passes through it. Its parts
 * send messages, the panel's update functions answer them with a new model, and events carry to
 * the parent what the panel can't settle alone. Several messages have an event of nearly the same
 * content, since the props they are about belong to the parent.
 */
import { type Tagged, tagged } from '#platform/page/index.ts'
import type { DiffReviewComment } from '../../session/diff-comments.ts'
import type { CommitSummary, DiffFile, DiffSource, RepoSummary, TurnCheckpoint } from '../../session/workspace.ts'
import type { ClickedLine, DiffCommentDraft } from './review.ts'

export interface DiffPanelShape {
  props: {
    files: readonly DiffFile[]
    /** What the changes are measured against; `uncommitted` when left out. */
    diffSource?: DiffSource
    /** The sources that are offered; all when left out. */
    sources?: readonly DiffSource[]
    branch?: string
    /**
     * When left out, the first of the available bases is shown as chosen; likewise the first
     * commit, but the last turn.
     */
    baseRef?: string
    availableBaseRefs?: readonly string[]
    commitSha?: string
    commits?: readonly CommitSummary[]
    turnId?: string
    turns?: readonly TurnCheckpoint[]
    repos?: readonly RepoSummary[]
    /** The one repository whose files are shown. */
    activeRepoDir?: string
    ignoreWhitespace?: boolean
    /** False leaves out the choice. */
    whitespaceToggle?: boolean
    truncated?: boolean
    /**
     * Takes precedence over the files and over the text for an empty list.
     */
    loading?: boolean
    unavailableReason?: string
    testId?: string
  }
  model: {
    layout: 'unified' | 'split'
    hideTests: boolean
    findOpen: boolean
    findQuery: string
    /**
     * Counts from 0 through the matches of all visible files. It may lie past the end after tests
     * are hidden, so readers take the remainder by the number of matches.
     */
    activeMatchIdx: number
    collapsedPaths: readonly string[]
    draftComment: DiffCommentDraft | null
    savedComments: readonly DiffReviewComment[]
    /**
     * Starts at 1 and grows with each saved comment.
     */
    nextCommentSeq: number
  }
  messages: {
    SelectedSource: { source: DiffSource }
    ChangedBaseRef: { baseRef: string }
    ChangedCommit: { commitSha: string }
    ChangedTurn: { turnId: string }
    ChangedRepo: { repoDir: string }
    ToggledLayout: {}
    ToggledWhitespace: {}
    ToggledHideTests: {}
    OpenedFind: {}
    ClosedFind: {}
    UpdatedFindQuery: { value: string }
    /**
     * 1 for the next match, -1 for the previous one.
     */
    SteppedFind: { delta: number }
    ToggledFileCollapse: { path: string }
    ToggledAllCollapse: { allPaths: readonly string[] }
    ClickedDiffLine: ClickedLine
    UpdatedDraftText: { value: string }
    CancelledDraft: {}
    SubmittedDraft: {}
    RemovedSavedComment: { id: string }
    ClickedOpenFile: { path: string }
  }
  events: {
    ChangedSource: { source: DiffSource }
    SelectedBaseRef: { baseRef: string }
    SelectedCommit: { commitSha: string }
    SelectedTurn: { turnId: string }
    /** Empty for all repositories. */
    SelectedRepo: { repoDir: string }
    ToggledIgnoreWhitespace: { ignoreWhitespace: boolean }
    AddedReviewComment: { chip: DiffReviewComment }
    RequestedOpenFile: { path: string }
  }
}
/**
 * Builds messages by name, as in Msg.SteppedFind({ delta: 1 }).
 */
export const Msg = tagged<DiffPanelShape['messages']>()
export const Event = tagged<DiffPanelShape['events']>()

export type Send = (message: Tagged<DiffPanelShape['messages']>) => void
