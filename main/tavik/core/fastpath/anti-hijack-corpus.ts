/*
 * Holds sample prompts that have to reach the model instead of getting an instant answer, each
 * labelled with a category and, where it matters, with the situation in which it comes.
 * `inCategory` turns a list of strings into cases and gives them one shared situation, and the
 * exported array strings those groups together. It is plain data, built once when the module
 * loads, and does no matching itself. Many prompts borrow the words of harmless greetings and
 * questions, so what sets them apart is the rest of the sentence or the situation alone.
 */
import type { PromptSituation } from './match-rule.ts'

/** A prompt that no rule may ever take, in the situation in which it comes. */
export interface AntiHijackCase extends Omit<PromptSituation, 'treatShadowAsActive'> {
  /**
   * Kept as typed, with its punctuation, backticks and line breaks, since these can be the very
   * reason why the prompt belongs here.
   */
  readonly prompt: string
  /**
   * A label for a group of cases and no unique key: `code_or_path` and `benchmark_like` are each
   * put together from several groups with different situations.
   */
  readonly category: string
}

/**
 * The situation is spread last, but its type leaves out `prompt` and `category`, so it can't
 * replace them. "cool" with `{ activeSubgoals: true }` becomes `{ prompt: 'cool', category:
 * 'mid_task_ack', activeSubgoals: true }`. Without a situation the flags are absent, not false.
 */
const inCategory = (
  category: string,
  prompts: readonly string[],
  situation: Omit<AntiHijackCase, 'category' | 'prompt'> = {},
): readonly AntiHijackCase[] => prompts.map((prompt) => ({ prompt, category, ...situation }))

/**
 * Some prompts, such as "cool", "ping" and "git status", are also positive examples of built-in
 * rules. They belong here only because their group sets `activeSubgoals`, `evalOrTbench` or
 * `hasAttachments`; without that flag the same prompt would contradict the rule that lists it.
 */
export const antiHijackCorpus: readonly AntiHijackCase[] = [
  ...inCategory('compound_greeting', [
    'hi are you there? fix the failing test in parser.ts',
    'hey how are you, check why build.sh failed',
    'hey tavik can you refactor VantrelEngine.ts',
    'hello, please review my diff',
    'good morning, run the test suite',
    'thanks, now refactor tokenStore.ts',
    'thanks, can you push to main?',
    'cool, now write the unit test',
    'sounds good, go ahead and commit',
    "morning! let's inspect the logs in /tmp/app.log",
    'are you ready to refactor auth.ts?',
    'hey are you there can you run pnpm test',
    'hi, explain how the scheduler works',
    'yo tavik deploy the staging build',
    'awesome thanks, next add a dark theme',
    'hello there, why does the login fail?',
    'got it, please update the changelog',
    'hey, search the repo for leaked keys',
    'great, merge it and delete the branch',
    'hi tavik, install the missing packages',
  ]),
  ...inCategory('mutation_with_status_word', [
    'switch to branch main',
    'create a git branch called feat/fastpath',
    'commit my uncommitted changes',
    'reset the working tree',
    'amend the last commit',
    'change my model to claude',
    'search this repo for fastpath',
    'add credits to my account',
    'push this branch to origin',
    'revert the latest commit',
    'stash the modified files',
    'clean the working tree',
    'delete the current branch',
    'rebase this branch onto main',
    'create a folder named tmp',
    'move the workspace to another directory',
    'delegate this refactor to antigravity',
    'update the goal of this session',
    'rename the current folder',
    'merge main into my branch',
  ]),
  ...inCategory(
    'mid_task_ack',
    [
      ...['ok', 'yes', 'yep', 'go ahead', 'proceed', 'continue', 'do it', 'sounds good', 'cool', 'nice', 'great'],
      ...['got it', 'thanks', 'hey', 'hi'],
    ],
    { activeSubgoals: true },
  ),
  ...inCategory('short_coding', [
    ...['run tests', 'git diff', 'fix it', 'why?', 'help', 'what broke?', 'show git diff'],
    'how does Snapshot B caching work?',
    'explain credit billing in runtime/pay',
    'fix the timezone bug in date.ts',
    'continue working on the auth refactor',
    ...['lint', 'build it', 'add a test', 'undo that', 'try again', 'what changed in auth?', 'review this'],
    'profile execution time of build.sh',
    'who authored commit abc123?',
  ]),
  ...inCategory('slash_or_mention', [
    ...['/tbench fix-git', '/infer status', '/exec local', '/agy fix parser.ts', '/full hi are you tehre'],
    ...['@agy hi are you there', '@claude check git status', 'ping @agy', '/compact', '/claude are you there'],
  ]),
  ...inCategory('code_or_path', [
    'check `git status`',
    'TypeError: Cannot read properties of undefined',
    'what is this error in VantrelEngine.ts?',
    'hi\n```\nnpm test\n```',
    'src/auth/session',
    'https://git.example.com/team/project',
    '{"status": "ready"}',
    'ping 100.64.0.7',
  ]),
  ...inCategory('code_or_path', ['hi are you there', 'what branch am i on'], { hasAttachments: true }),
  ...inCategory(
    'benchmark_like',
    ['hi are you tehre', 'hey how are you', 'what branch am i on?', 'git status', 'ping'],
    { evalOrTbench: true },
  ),
  ...inCategory('benchmark_like', [
    'Fix the payments pipeline script so all pytest tests pass.',
    'Write a program that prints the first hundred primes.',
    'Recover the deleted records from the damaged database.',
    'Configure the web server to answer on port 8080.',
  ]),
  ...inCategory('benchmark_like', ['Analyze the attached image.'], { hasAttachments: true }),
]
