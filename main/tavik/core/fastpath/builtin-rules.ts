/*
 * Defines the fixed answers to greetings, pings, thanks, idle acknowledgments and questions about
 * identity, and joins them with the lookup rules into one list of built-in rules. Each entry of
 * the table gives a matcher, limits and replies, and a mapping adds what they have in common.
 * These answers need no lookup and hold on the first turn only, never during active subgoals,
 * whereas the lookup rules hold on any turn. The canned rules stand first in the list and have the
 * higher priorities.
 */
import { lookupRules } from './builtin-lookup-rules.ts'
import type { FastPathMatcher, FastPathRule } from './rule.ts'

/**
 * Holds what differs between canned rules. The mapping below takes out the limits, verbs, replies,
 * examples, version and prewarming by name; `id`, `description`, `priority` and `matcher` pass on
 * as they are.
 */
interface CannedRule {
  /**
   * Written out in full, unlike the names of the lookup rules, which get their prefix in the
   * mapping.
   */
  readonly id: string
  /**
   * Counts as 1 when left out; only the identity rule sets another.
   */
  readonly version?: number
  readonly description: string
  /**
   * Runs from 100 for presence down to 84 for identity. It matters where two matchers overlap: "hi
   * there" fits the slots of both presence, at 100, and greeting, at 95.
   */
  readonly priority: number
  readonly maxChars: number
  /**
   * Leaves room beyond the phrases: ping allows four words, though its longest phrases, such as
   * "ping agent tavik", have three. The matcher still decides whether the words themselves fit.
   */
  readonly maxWords: number
  /**
   * Needed where an accepted phrase begins with a word that can also be a command or a request:
   * "test 123" and "check 1 2" for ping, "how are you" for greeting. Without a list the key is
   * left out of the preconditions.
   */
  readonly verbs?: readonly string[]
  /**
   * With `anchored_slots` the prompt has to fill the slots in order, and only the optional ones
   * may be skipped. "You there?" skips the greeting, takes "you", skips "still" and ends on
   * "there". Words left over, as in "hi are you there? fix the failing test", spoil the match.
   * With `exact_phrases` the whole prompt has to be one of the phrases.
   */
  readonly matcher: FastPathMatcher
  /**
   * Finished text without `{{…}}` places, since no lookup runs to fill them. Several replies take
   * turns in a fixed cycle; a single one, as for identity, is simply the first.
   */
  readonly replies: readonly string[]
  /**
   * Must be given here, unlike in the lookup table. It is false for thanks and idle
   * acknowledgments, which tend to close a conversation rather than open one.
   */
  readonly prewarms: boolean
  /**
   * "Thx", "sup", "heyyy" and "u there" use words that stand in no slot, so they fit only if the
   * prompt is normalized before it is matched.
   */
  readonly positive: readonly string[]
  /**
   * These often open with an accepted phrase and go on to ask for work, as in "thanks, can you
   * push to main?".
   */
  readonly negative: readonly string[]
}

/**
 * A phrase may stand in two rules without a clash. "Got it" is an optional opening for thanks,
 * whose second slot is required, so alone it fits only the idle acknowledgment. That rule leaves
 * out "ok", "yes" and "go ahead", which can give consent. It and ping also turn typo tolerance
 * off, since their phrases are so short that a near miss may be another word.
 */
const canned: readonly CannedRule[] = [
  {
    id: 'builtin.phatic.presence',
    description: 'Instant reply for phatic presence & readiness checks with typo tolerance',
    priority: 100,
    maxChars: 80,
    maxWords: 10,
    prewarms: true,
    matcher: {
      kind: 'anchored_slots',
      slots: [
        { anyOf: ['hi', 'hey', 'hello', 'yo', 'hi tavik', 'hey tavik'], optional: true },
        {
          // Without somebody who is spoken to, "home" or "live" may be the answer to a question.
          anyOf: [
            ...['hi', 'hey', 'hello', 'yo', 'you', 'are you', 'anyone', 'is anyone', 'anybody', 'is anybody'],
            ...['tavik', 'agent tavik', 'is tavik', 'is agent tavik'],
          ],
        },
        { anyOf: ['still'], optional: true },
        {
          anyOf: [
            ...['there', 'here', 'awake', 'online', 'ready', 'ready to roll', 'alive', 'working', 'up', 'home'],
            'around',
          ],
        },
        { anyOf: ['yet', 'now', 'today'], optional: true },
      ],
    },
    replies: [
      "Yeah, I'm ready — let's go.",
      'Here and ready. What are we working on?',
      "Ready when you are. What's up?",
      'Yep, right here. Point me at it.',
    ],
    positive: [
      'hi are you tehre',
      'you there?',
      'hey are you ready',
      'are you awake?',
      'u there',
      'hello are you online',
    ],
    negative: [
      'hi are you there? fix the failing test in parser.ts',
      'are you ready to refactor auth.ts?',
      'hey are you there can you run pnpm test',
    ],
  },
  {
    id: 'builtin.phatic.ping',
    description: 'Instant reply for ping / liveness checks',
    priority: 98,
    maxChars: 40,
    maxWords: 4,
    prewarms: true,
    verbs: ['test', 'check'],
    matcher: {
      kind: 'exact_phrases',
      allowTypoTolerance: false,
      phrases: [...['ping', 'ping tavik', 'ping agent tavik', 'testing', 'test 123', 'mic check', 'check 1 2'], 'echo'],
    },
    replies: ['Pong — ready to go.', 'Here and ready. What are we working on?'],
    positive: ['ping', 'ping tavik', 'testing'],
    negative: ['ping 100.64.0.7', 'run test', 'testing parser.ts'],
  },
  {
    id: 'builtin.phatic.greeting',
    description: "Instant reply for standalone greetings and 'hey how are you'",
    priority: 95,
    maxChars: 72,
    maxWords: 10,
    prewarms: true,
    verbs: ['how'],
    matcher: {
      kind: 'anchored_slots',
      slots: [
        {
          anyOf: [
            ...['hi', 'hey', 'hello', 'yo', 'good morning', 'good afternoon', 'good evening', 'morning', 'whats up'],
            ...['what is up', 'how are you', 'how is it going', 'how are you doing'],
          ],
        },
        { anyOf: ['tavik', 'agent tavik', 'there', 'man', 'buddy'], optional: true },
        {
          anyOf: ['how are you', 'how are you doing', 'how is it going', 'whats up', 'what is up', 'ready to go'],
          optional: true,
        },
        { anyOf: ['today', 'doing'], optional: true },
      ],
    },
    replies: [
      "Yeah, I'm ready — let's go.",
      'Hey — ready to go. What are we building?',
      "Doing great, ready when you are. What's up?",
      'All set here. What are we working on?',
    ],
    positive: ['hi', 'heyyy', 'hello', 'hey how are you', 'good morning', 'sup', "how's it going?"],
    negative: [
      'hey how are you, can you fix the login bug?',
      'good morning, please review my diff',
      'how does Snapshot B caching work?',
    ],
  },
  {
    id: 'builtin.phatic.thanks',
    description: 'Instant reply for standalone gratitude / wrap-up',
    priority: 90,
    maxChars: 60,
    maxWords: 7,
    prewarms: false,
    matcher: {
      kind: 'anchored_slots',
      slots: [
        { anyOf: ['awesome', 'great', 'perfect', 'cool', 'nice', 'sweet', 'got it', 'ok'], optional: true },
        { anyOf: ['thanks', 'thank you', 'appreciate it', 'much appreciated', 'cheers'] },
        {
          anyOf: ['a lot', 'a ton', 'so much', 'very much', 'tavik', 'agent tavik', 'again', 'man'],
          optional: true,
        },
      ],
    },
    replies: ["Anytime. Let me know what's next.", 'You got it. Ready whenever you need me.'],
    positive: ['thanks', 'thank you', 'thx', 'awesome thanks', 'appreciate it'],
    negative: ['thanks, now refactor tokenStore.ts', 'thanks, can you push to main?'],
  },
  {
    id: 'builtin.phatic.ack_idle',
    description: 'Instant reply for idle acknowledgments (strictly blocked during active subgoals)',
    priority: 85,
    maxChars: 40,
    maxWords: 5,
    prewarms: false,
    matcher: {
      kind: 'exact_phrases',
      allowTypoTolerance: false,
      phrases: [...['cool', 'ok cool', 'nice', 'great', 'got it', 'sounds good', 'all good', 'all set', 'awesome']],
    },
    replies: [
      'Sounds good — here whenever you need me.',
      "Got it. Just say the word when you're ready for the next thing.",
    ],
    positive: ['cool', 'sounds good', 'got it'],
    negative: ['cool, now write the unit test', 'sounds good, go ahead and commit'],
  },
  {
    id: 'builtin.phatic.identity',
    version: 2,
    description: 'Instant Agent Tavik identity reply (<5ms reflex)',
    priority: 84,
    maxChars: 60,
    maxWords: 8,
    prewarms: true,
    matcher: {
      kind: 'anchored_slots',
      // "What is this?" asks about something else, whatever it is.
      slots: [{ anyOf: ['who are you', 'who is this', 'what are you', 'what is your name'] }],
    },
    replies: ["I'm **Agent Tavik** — your local-first coding agent ($0.00). What can we tackle?"],
    positive: ['who are you?', 'what are you', 'who is this?', 'what is your name'],
    negative: ['what is this error in VantrelEngine.ts?', 'who authored commit abc123?'],
  },
]

/**
 * `satisfies` checks each object against `FastPathRule` while keeping its narrower type. Subgoals
 * block these rules because "cool" in the middle of a task may be meant for the work under way.
 * The provider `none` with a timeout of 0 goes together with `render_without_lookup`; a fallback
 * to the model would fit rules that have something to look up.
 */
const cannedRules = canned.map(
  ({ maxChars, maxWords, negative, positive, prewarms, replies, verbs, version = 1, ...rule }) =>
    ({
      ...rule,
      version,
      tier: 'reflex_canned',
      mode: 'active',
      source: 'builtin',
      pinned: true,
      preconditions: {
        maxChars,
        maxWords,
        // Later it may be the answer to the agent, whatever that has asked or offered.
        turnScope: 'first_turn_only',
        allowWhenActiveSubgoals: false,
        allowWhenTainted: true,
        ...(verbs && { whitelistedActionVerbs: verbs }),
      },
      lookup: { providerId: 'none', timeoutMs: 0, fallbackBehavior: 'render_without_lookup' },
      render: { variants: replies, rotation: replies.length > 1 ? 'deterministic_cycle' : 'first' },
      postReplyHint: prewarms ? 'prewarm_snapshot_a' : 'none',
      examples: { positive, negative },
    }) satisfies FastPathRule,
)

/** What the program answers by itself, whatever rules a person adds. */
export const builtinFastPathRules: readonly FastPathRule[] = [...cannedRules, ...lookupRules]
