/*
 * Runs the dialog that gathers a repository, some texts and local files, and submits them as a dry
 * run or for real. Edits arrive as messages that change one model. A submit sends the draft
 * through RunSwarmSubmit, and the result comes back in SwarmPublishSettled together with the draft
 * it was made from, so that a preview of an older draft can be dropped. One request runs at a
 * time. The owner decides through props whether the sheet is open; the sheet itself can only tell
 * it of closing and of a new snapshot.
 */
import { component, once, set, tagged } from '#platform/page/index.ts'
import type { SwarmPublishReport } from '#shared/contracts/driftmark.ts'
import type { LocalModelSnapshot } from '#shared/contracts/local-model.ts'
import type { SwarmTransfer } from '#shared/contracts/swarm.ts'
import { countOf } from '../../base/format.ts'
import { CheckboxControl } from '../../ui/controls/checkbox-control.tsx'
import { ModalDialog } from '../../ui/controls/modal-dialog.tsx'
import { Advanced } from '../../ui/controls/rows/advanced.tsx'
import { Row } from '../../ui/controls/rows/row.tsx'
import { SwitchControl } from '../../ui/controls/switch-control.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import { RunSwarmPickPublishFiles, RunSwarmSubmit } from '../commands.ts'
import { isLinkDownload } from '../transfer-actions.ts'
import { swarmDisplayLabel } from '../transfer-texts.ts'
import { PublishPreview } from './publish-preview.tsx'
import { Field, lastPart, SheetActions, SheetError } from './sheet.tsx'

/**
 * The part of the model that is submitted, with its texts as typed; trimming waits until the
 * submit. isSameDraft compares these fields by name, so a field added here has to be added there,
 * or a preview could outlive a change to it.
 */
export interface PublishDraft {
  readonly repo: string
  readonly quant: string
  readonly revision: string
  readonly license: string
  /** Doesn't compare the files with where they come from. */
  readonly isDirect: boolean
  /** Their paths. */
  readonly files: readonly string[]
}

interface PublishSheetShape {
  props: { open: boolean; transfers: readonly SwarmTransfer[] }
  model: PublishDraft & {
    /** Files have been offered since the sheet was opened. */
    readonly hasBegun: boolean
    /**
     * Which request is out, null when none is. It blocks a second submit, disables both buttons
     * and picks the one that shows as loading.
     */
    readonly working: 'preview' | 'publish' | null
    /**
     * Report of a dry run whose draft was still unchanged when it came back.
     */
    readonly preview: SwarmPublishReport | null
    readonly error: string | null
    readonly advancedOpen: boolean
  }
  messages: {
    Began: {}
    /**
     * Files are left out because they change only through messages that build a new list, on which
     * isSameDraft relies.
     */
    SwarmPublishDraftChanged: Partial<Omit<PublishDraft, 'files'>>
    SwarmPublishToggledSeededFile: { file: string }
    SwarmToggledSheetAdvanced: { open: boolean }
    SwarmPublishClickedPickFiles: {}
    SwarmPublishPickedFilesSettled: { files: readonly string[] }
    Submitted: { dryRun: boolean }
    SwarmPublishSettled: {
      draft: PublishDraft
      dryRun: boolean
      report: SwarmPublishReport | null
      error: string | null
      snapshot: LocalModelSnapshot | null
    }
    SwarmClosedModal: {}
  }
  /**
   * Closed carries a notice only after a publish that returned a report. Changed goes out whenever
   * a result holds a snapshot, whichever kind of submit it was.
   */
  events: { Closed: { notice?: string }; Changed: { snapshot: LocalModelSnapshot } }
}
const Msg = tagged<PublishSheetShape['messages']>()
const Event = tagged<PublishSheetShape['events']>()

/** Whole files that others already get from here. A download that isn't finished can't be published. */
export const publishableFiles = (transfers: readonly SwarmTransfer[]) =>
  transfers.filter((transfer) => transfer.state === 'seeding' && transfer.filePath && !isLinkDownload(transfer))

/** Puts model files into the catalogue. */
export const PublishSheet = component<PublishSheetShape>('SwarmPublishSheet', {
  // The license starts filled in, so it is submitted unless the person clears it; quant and
  // revision start empty and are then left out.
  init: () => ({
    repo: '',
    quant: '',
    revision: '',
    license: 'apache-2.0',
    isDirect: false,
    files: [],
    hasBegun: false,
    working: null,
    preview: null,
    error: null,
    advancedOpen: false,
  }),
  // Began is wanted only while the sheet is open and hasBegun is false. Its handler sets that
  // flag, so later changes of the transfers don't choose files again; closing clears the flag for
  // the next opening.
  subscriptions: ({ hasBegun }, { open }) => [open && !hasBegun && once('swarm/BeginPublishing', Msg.Began())],
  update: {
    Began: (model, _, { transfers }) => {
      const offered = publishableFiles(transfers).map(({ filePath }) => filePath)
      // Files left from an earlier opening win over the offer. Otherwise only the first one is
      // ticked: of three offered, slice(0, 1) takes one, and of none it gives an empty list, which
      // keeps both buttons disabled.
      return set(model, { hasBegun: true, files: model.files.length > 0 ? model.files : offered.slice(0, 1) })
    },
    // A preview tells of what would be published: after a change it no longer does.
    SwarmPublishDraftChanged: (model, typed) => set(model, { ...typed, preview: null, error: null }),
    SwarmPublishToggledSeededFile: (model, { file }) => {
      const others = model.files.filter((chosen) => chosen !== file)
      // A shorter list means that the file was chosen and is now removed. From ['a'], toggling 'a'
      // gives [] as 0 < 1, while toggling 'b' leaves one other and gives ['a', 'b'].
      const files = others.length < model.files.length ? others : [...others, file]
      return set(model, { files, preview: null, error: null })
    },
    SwarmToggledSheetAdvanced: (model, { open }) => set(model, { advancedOpen: open }),
    // The model stays as it is while the person picks; the paths come back in a message of their
    // own.
    SwarmPublishClickedPickFiles: (model) => [
      model,
      RunSwarmPickPublishFiles().as((files) => Msg.SwarmPublishPickedFilesSettled({ files })),
    ],
    // Picked files join the chosen ones, and the Set drops repeats: ['a', 'b'] with ['b', 'c']
    // gives ['a', 'b', 'c']. An empty pick changes nothing, so an existing preview stays.
    SwarmPublishPickedFilesSettled: (model, { files }) =>
      files.length > 0 ? set(model, { files: [...new Set([...model.files, ...files])], preview: null }) : model,
    Submitted: (model, { dryRun }) => {
      // Holds the rule of one request at a time for whatever sends the message, not just for the
      // disabled buttons.
      if (model.working || !isComplete(model)) return model
      const { files: filePaths, isDirect: direct, license, quant, repo, revision } = model
      const details = withoutEmpty({ quant, revision, license })
      // The draft sent along is the model from before working was set. That makes no difference to
      // the later comparison, which looks at draft fields only. An existing preview stays in view
      // while the request runs.
      return [
        set(model, { working: dryRun ? 'preview' : 'publish', error: null }),
        RunSwarmSubmit({ repoId: repo.trim(), filePaths, direct, dryRun, ...details }).as(
          ({ error, report, snapshot }) => Msg.SwarmPublishSettled({ draft: model, dryRun, error, report, snapshot }),
        ),
      ]
    },
    SwarmPublishSettled: (model, { draft, dryRun, error, report, snapshot }) => {
      // The fields can still be edited while a dry run is out. If the repository went from 'org/a'
      // to 'org/b' meanwhile, the report on 'org/a' is not shown, but working is still cleared and
      // an error still appears.
      const isNews = dryRun && isSameDraft(model, draft)
      const settled = set(model, { working: null, error, preview: isNews ? report : model.preview })
      // Without a report nothing counts as published: the sheet stays open with its files, ready
      // for another try.
      const isPublished = !dryRun && report !== null
      // After a publish the files are emptied, so that the next opening starts from a new offer,
      // while the texts stay. hasBegun is reset here as well, because this way of closing starts
      // from the result and not from SwarmClosedModal.
      return [
        isPublished ? set(settled, { files: [], preview: null, hasBegun: false }) : settled,
        snapshot && Event.Changed({ snapshot }),
        isPublished && Event.Closed({ notice: publishedNotice(report) }),
      ]
    },
    // The draft survives closing, and so does working: a request that is out isn't stopped, and
    // its result still arrives in SwarmPublishSettled.
    SwarmClosedModal: (model) => [set(model, { error: null, hasBegun: false }), Event.Closed()],
  },
  view: ({ model, props, send }) => {
    const { files, isDirect, preview, working } = model
    const offered = publishableFiles(props.transfers)
    // Chosen files that no current transfer offers, such as picked ones. They are listed only
    // because they are chosen, so unticking one removes its row, whereas an offered file stays
    // listed unticked.
    const others = files.filter((file) => !offered.some(({ filePath }) => filePath === file))
    const toggle = (file: string) => send(Msg.SwarmPublishToggledSeededFile({ file }))
    return (
      <ModalDialog
        open={props.open}
        title="Publish"
        testId="swarm-modal-publish"
        onClose={() => send(Msg.SwarmClosedModal())}
      >
        <form
          class="vx-swarm-sheet"
          onSubmit={(event) => {
            // Without this the browser would submit the form itself and load a page. Submitting
            // the form asks for a dry run; the real publish has its own click handler.
            event.preventDefault()
            send(Msg.Submitted({ dryRun: true }))
          }}
        >
          <Field
            label="Repository"
            value={model.repo}
            placeholder="org/model"
            testId="swarm-publish-repo-input"
            attrs={{ autofocus: true }}
            onInput={(repo) => send(Msg.SwarmPublishDraftChanged({ repo }))}
          />
          <Row
            isInItem
            size="settings"
            className="vx-swarm-flush"
            label={countOf(files.length, 'file')}
            control={
              <Button
                color="secondary"
                variant="outline"
                size="sm"
                testId="swarm-publish-pick-files-btn"
                onClick={() => send(Msg.SwarmPublishClickedPickFiles())}
              >
                Choose files
              </Button>
            }
          />
          {offered.length + others.length > 0 && (
            <div class="vx-swarm-choices">
              {offered.map((transfer) => (
                <CheckboxControl
                  key={transfer.filePath}
                  label={swarmDisplayLabel(transfer)}
                  checked={files.includes(transfer.filePath)}
                  onCheckedChange={() => toggle(transfer.filePath)}
                />
              ))}
              {others.map((file) => (
                <CheckboxControl key={file} label={lastPart(file)} checked onCheckedChange={() => toggle(file)} />
              ))}
            </div>
          )}
          <Advanced
            open={model.advancedOpen}
            testId="swarm-sheet-advanced"
            onOpenChange={(open) => send(Msg.SwarmToggledSheetAdvanced({ open }))}
          >
            <div class="vx-swarm-sheet">
              <Field
                label="Quantization"
                value={model.quant}
                placeholder="Q4_K_M"
                testId="swarm-publish-quant-input"
                onInput={(quant) => send(Msg.SwarmPublishDraftChanged({ quant }))}
              />
              <Field
                label="Revision"
                value={model.revision}
                placeholder="main"
                testId="swarm-publish-revision-input"
                onInput={(revision) => send(Msg.SwarmPublishDraftChanged({ revision }))}
              />
              <Field
                label="License"
                value={model.license}
                placeholder="apache-2.0"
                testId="swarm-publish-license-input"
                onInput={(license) => send(Msg.SwarmPublishDraftChanged({ license }))}
              />
              <Row
                isInItem
                size="settings"
                className="vx-swarm-flush"
                label="Skip upstream check"
                control={
                  <SwitchControl
                    checked={isDirect}
                    ariaLabel="Skip upstream check"
                    testId="swarm-publish-direct-switch"
                    onCheckedChange={(checked) => send(Msg.SwarmPublishDraftChanged({ isDirect: checked }))}
                  />
                }
              />
            </div>
          </Advanced>
          {preview && <PublishPreview report={preview} />}
          <SheetError error={model.error} />
          <SheetActions>
            <Button
              type="submit"
              color="secondary"
              variant="ghost"
              size="sm"
              loading={working === 'preview'}
              disabled={!isComplete(model) || working !== null}
              testId="swarm-publish-dryrun-btn"
            >
              Preview
            </Button>
            <Button
              size="sm"
              loading={working === 'publish'}
              disabled={!isComplete(model) || working !== null}
              testId="swarm-publish-submit-btn"
              onClick={() => send(Msg.Submitted({ dryRun: false }))}
            >
              Publish
            </Button>
          </SheetActions>
        </form>
      </ModalDialog>
    )
  },
})

/** The catalogue may still have to look at it. */
const publishedNotice = ({ listingStatus, repo }: SwarmPublishReport) =>
  `Published ${repo}. Listing: ${listingStatus.replaceAll('_', ' ')}.`

/** A draft that was changed has new files or texts. */
const isSameDraft = (a: PublishDraft, b: PublishDraft) =>
  a.files === b.files &&
  a.repo === b.repo &&
  a.quant === b.quant &&
  a.revision === b.revision &&
  a.license === b.license &&
  a.isDirect === b.isDirect

/**
 * Shared by the submit guard and both buttons, so they agree. 'org/model' with one file passes;
 * 'model' alone or an empty file list doesn't.
 */
const isComplete = ({ files, repo }: PublishDraft) => repo.trim().includes('/') && files.length > 0

/**
 * Drops blank texts altogether, so their keys are absent from the request. { quant: '', revision:
 * ' main ', license: 'apache-2.0' } becomes { revision: 'main', license: 'apache-2.0' }. flatMap
 * flattens one level, which is why a kept pair is wrapped in a second array.
 */
const withoutEmpty = (texts: Readonly<Record<'quant' | 'revision' | 'license', string>>) =>
  Object.fromEntries(Object.entries(texts).flatMap(([name, text]) => (text.trim() ? [[name, text.trim()]] : [])))
