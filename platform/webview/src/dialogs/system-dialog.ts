/*
 * Asks a question through programs of the system, for when there is no browser. On Windows a
 * native box is used for up to three buttons; elsewhere a list of programs is tried in order until
 * one can be started. Each entry knows how to pass the question as arguments and how to turn
 * output or exit code back into the index of a button.
 */
import { spawn } from 'node:child_process'
import { showSystemBox } from '../windows/message-box.ts'

interface Question {
  title: string
  message: string
  detail: string
  buttons: readonly string[]
  defaultId: number
}

interface Asker {
  program: string
  args(question: Question, text: string): string[]
  /** The chosen button; anything else means that there was none. */
  answer(question: Question, output: string, code: number): number
}

/** Below these, exit codes have meanings of their own. */
const FIRST_CODE = 10

/**
 * The order is the preference: a later program is tried only when those before it can't be
 * started.
 */
const ASKERS: Partial<Record<NodeJS.Platform, Asker[]>> = {
  linux: [
    {
      program: 'zenity',
      args: ({ title, buttons }, text) => [
        ...['--question', '--switch', '--no-markup', `--title=${title}`, `--text=${text}`],
        ...buttons.map((label) => `--extra-button=${label}`),
      ],
      // The program prints the label of the pressed button, so of two equal labels the first is
      // always answered.
      answer: ({ buttons }, output) => buttons.indexOf(output),
    },
    {
      program: 'kdialog',
      // The menu takes pairs of a tag and a text and prints the chosen tag; the label serves as
      // both.
      args: ({ title, buttons }, text) => [
        '--title',
        title,
        '--menu',
        text,
        ...buttons.flatMap((label) => [label, label]),
      ],
      answer: ({ buttons }, output) => buttons.indexOf(output),
    },
    {
      program: 'xmessage',
      args: ({ title, buttons, defaultId }, text) => {
        // Commas separate the buttons and a colon precedes the code, so both are escaped within
        // labels. The first button gets code 10, the second 11.
        const listed = buttons.map((label, index) => `${label.replace(/[\\,:]/g, '\\$&')}:${index + FIRST_CODE}`)
        return ['-center', '-title', title, '-buttons', listed.join(), '-default', buttons[defaultId]!, text]
      },
      // Code 11 gives button 1, while an ordinary failure with code 1 gives -9, which is no
      // button.
      answer: (_question, _output, code) => code - FIRST_CODE,
    },
  ],
  darwin: [
    {
      program: '/usr/bin/osascript',
      // The texts go in as arguments and not as part of the script, so quotes in them need no
      // escaping.
      args: ({ title, buttons }, text) => [
        ...['-l', 'JavaScript', '-e'],
        `function run([title, text, ...buttons]) {
          const system = Application.currentApplication()
          system.includeStandardAdditions = true
          return system.displayDialog(text, { withTitle: title, buttons }).buttonReturned
        }`,
        ...[title, text, ...buttons],
      ],
      answer: ({ buttons }, output) => buttons.indexOf(output),
    },
  ],
}

/** Asks without a browser. Nothing when the system has no program for it; no answer when the user has closed it. */
export async function askBySystem(question: Question): Promise<{ answer: number | undefined } | undefined> {
  const text = [question.message, question.detail].filter(Boolean).join('\n\n')
  if (process.platform === 'win32' && question.buttons.length <= 3)
    return { answer: await showSystemBox({ ...question, text }) }
  for (const { program, args, answer } of ASKERS[process.platform] ?? []) {
    const ended = await run(program, args(question, text))
    // Only a program that couldn't be started leads to the next one. One that was closed without a
    // choice has ended the question.
    if (!ended) continue
    const chosen = answer(question, ended.output.trim(), ended.code)
    return { answer: question.buttons[chosen] === undefined ? undefined : chosen }
  }
  return undefined
}

/** Nothing when there is no such program, or when it can't be used here. */
function run(program: string, args: string[]): Promise<{ output: string; code: number } | undefined> {
  return new Promise((resolve) => {
    const child = spawn(program, args, { stdio: ['ignore', 'pipe', 'ignore'] })
    // Nobody hears the answer then.
    const end = () => void child.kill()
    process.once('exit', end)
    child.once('close', () => process.off('exit', end))
    let output = ''
    child.stdout.on('data', (data) => {
      output += data
    })
    // When the program can't be started, this settles the promise, and a later `close` changes
    // nothing.
    child.once('error', () => resolve(undefined))
    // The code is null when a signal ended the program, which then counts as a failure.
    child.once('close', (code) => resolve({ output, code: code ?? 1 }))
  })
}
