import { chmodSync, existsSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { testFolder, writeFiles } from '../../common/test-folder.ts'

/** How the tool answers a command: an object as JSON, or exactly so. */
export type ToolAnswer = object | { exit: number; stdout?: string; stderr?: string } | 'hangs'

/** A program in the place of the tool. It answers by the longest beginning of its arguments that it knows. */
export function testTabwright(answers: Record<string, ToolAnswer>) {
  const folder = testFolder({ 'answers.json': answers })
  const log = path.join(folder, 'calls.jsonl')
  const command = path.join(folder, 'twk')
  writeFileSync(command, `#!/usr/bin/env node\n${TOOL}`)
  chmodSync(command, 0o755)
  return {
    command,
    answer: (more: Record<string, ToolAnswer>) => writeFiles(folder, { 'answers.json': Object.assign(answers, more) }),
    /** The arguments of every run until now, but `--json`. */
    calls: () =>
      existsSync(log)
        ? readFileSync(log, 'utf8')
            .trim()
            .split('\n')
            .map((line) => JSON.parse(line) as string)
        : [],
  }
}

const TOOL = `
const { appendFileSync, readFileSync, statSync, writeFileSync } = require('node:fs')
const path = require('node:path')
const args = process.argv.slice(2)
if (args.pop() !== '--json') throw new Error('The answer is not wanted as JSON')
const called = args.join(' ')
appendFileSync(path.join(__dirname, 'calls.jsonl'), JSON.stringify(called) + '\\n')
const answers = JSON.parse(readFileSync(path.join(__dirname, 'answers.json')))
const known = Object.keys(answers).filter((start) => called.startsWith(start)).sort((a, b) => b.length - a.length)
const answer = answers[known[0]] ?? { ok: true }
if (args[0] === 'screenshot') {
  const file = args[args.indexOf('--out') + 1]
  writeFileSync(file, '')
  writeFileSync(file, 'picture ' + (statSync(file).mode & 0o777).toString(8))
}
if (answer === 'hangs') setInterval(() => {}, 1000)
else if ('exit' in answer) {
  process.stdout.write(answer.stdout ?? '')
  process.stderr.write(answer.stderr ?? '')
  process.exitCode = answer.exit
} else process.stdout.write(JSON.stringify(answer))
`
