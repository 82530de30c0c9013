/*
 * Runs a table of conversations through the search for prompts worth handing over and then the
 * choice of what goes on beside a checkpoint. Each row gives prompts, a window, messages standing
 * behind the checkpoint, the prompts expected and the figures that differ from the defaults. A
 * prompt's id is its index, by which results are traced back to the row.
 */
import { expect, test } from 'vitest'
import type { EngineSessionMessage } from '#platform/engine/index.ts'
import { transcriptToMessages } from '#platform/engine/model/transcript-to-messages.ts'
import { attachedFileBlock } from '#shared/text/prompt-context.ts'
import { carryOn, findHandedOver } from './handed-over.ts'

interface Given {
  readonly typed: string
  readonly document?: string
  readonly pictures?: number
}

const prompt = (
  { document, pictures = 0, typed }: Given,
  index: number,
): Extract<EngineSessionMessage, { type: 'user' }> => ({
  type: 'user',
  id: `${index}`,
  text: document
    ? `${typed}\n\n${attachedFileBlock({ name: 'a.md', mimeType: 'text/markdown', extractedText: document })}`
    : typed,
  files: Array.from({ length: pictures }, () => ({
    uri: 'data:image/png;base64,AAAA',
    name: 'a.png',
    source: { type: 'inline' },
  })),
  time: { created: index },
})

const long = (text: string) => text.repeat(200)
const rubric = { typed: 'Bu rubriğe göre notla', document: long('Yazım on puan. ') }
/**
 * Each essay takes about 2,600 bytes and the rubric about 3,200. A window of 16,384 leaves half as
 * many bytes for texts, 8,192, so after the rubric and the newest essay some 2,300 remain, too few
 * for another whole one.
 */
const essays = ['Ayşe', 'Can', 'Ece', 'Ali'].map((typed) => ({ typed, document: long('Bahar geldi. ') }))
const [first, , third, newest] = essays as [Given, Given, Given, Given]
/**
 * With 89 characters it passes the limit of 80 for a short prompt, so it counts as the newest task
 * even when "Go on." follows, but not when the rubric does.
 */
const remark = { typed: 'I have changed my mind about the till: make it a light blue one, to the left of the door.' }
const pictures = { typed: 'Like these', pictures: 3 }
const design = { typed: 'Build this', pictures: 1 }
const screenshot = { ...remark, pictures: 1 }
const preamble = 'You are a subagent spawned by another session.'
const ofSubagent = { typed: `${preamble}\nCount the files.` }
/**
 * The notice makes the text differ from what was typed, which counts as long, so this prompt is
 * kept although a newer task follows.
 */
const ofWorker = { typed: `${preamble}\n<worktree_notice>\nNot in /home/a.\n</worktree_notice>\n\nCount the files.` }

test.each([
  ['a task stays when others follow', [rubric, remark, { typed: 'Go on.' }], 32_768, [], [rubric, remark], {}],
  ['a subagent has no documents', [ofSubagent], 32_768, [], [], {}],
  ['but one with a worktree stays there', [ofWorker, remark], 32_768, [], [ofWorker, remark], {}],
  ['what the summary tells is told once', [remark, rubric], 32_768, [], [rubric], {}],
  [
    'the newest and the task go before what lies between',
    essays.toSpliced(0, 0, rubric),
    16_384,
    [],
    [rubric, newest],
    { isCut: true },
  ],
  ['they share the room with what stands behind', [rubric, first, third], 16_384, [newest], [rubric], { isCut: true }],
  ['a small window is not filled', [rubric, first], 4096, [], [first], { isCut: true }],
  ['nor is it with pictures', [pictures], 8192, [], [pictures], { filesOf: ['0'], lostFiles: 2 }],
  [
    'of pictures, the first and the newest stay',
    [design, screenshot, screenshot, remark],
    32_768,
    [],
    [design, screenshot, screenshot, remark],
    { filesOf: ['0', '2'], lostFiles: 1 },
  ],
])('%s', (_, given, window, standing, expected, figures) => {
  const messages = [...given, ...standing].map(prompt)
  // The ids must survive this conversion, for by them carryOn knows which prompts already stand
  // behind the checkpoint and take from the room.
  const behind = messages.slice(given.length).map((message) => transcriptToMessages([message], '')[0]!)
  const carried = carryOn(findHandedOver(messages), 'They worked.', behind, window)
  expect(carried.prompts.map(({ id }) => given[Number(id)])).toEqual(expected)
  const filesOf = carried.prompts.flatMap(({ files, id }) => files.map(() => id))
  expect({ ...carried, filesOf }).toMatchObject({ isCut: false, lostFiles: 0, filesOf: [], ...figures })
})
