import type { UserQuestion } from '@kestrove-ai/kvr-session'
import { defineTool, textOutput } from '@kestrove-ai/kvr-tools'
import type { QuestionAnswers, Questions } from './questions.ts'

const MOST_QUESTIONS = 4

export function askUserTool(questions: Questions) {
  return defineTool({
    name: 'ask_user',
    description: `Ask the user one to ${MOST_QUESTIONS} questions and wait for the answers. The user can choose among your options or write something else. Ask only what you cannot find out yourself and what changes your work.`,
    parameters: {
      questions: {
        type: 'array',
        required: true,
        items: {
          type: 'object',
          properties: {
            question: { type: 'string', required: true },
            options: {
              type: 'array',
              description: 'The likely answers, best first; none for a question that is open.',
              items: {
                type: 'object',
                properties: {
                  label: { type: 'string', required: true, description: 'The answer in a few words.' },
                  description: { type: 'string', description: 'What follows from it.' },
                },
              },
            },
            multiple: { type: 'boolean', description: 'More than one option may be chosen.' },
          },
        },
      },
    },
    output: textOutput,
    onlyAsks: true,
    presentCall: () => ({ title: 'Ask the user', kind: 'other' }),
    execute: async ({ questions: asked }, { agent, rootCallId: callId, signal }) => {
      if (!asked.length || asked.length > MOST_QUESTIONS) throw new Error(`Ask one to ${MOST_QUESTIONS} questions.`)
      const list = asked.map(
        ({ question: text, options = [], multiple }, index): UserQuestion => ({
          id: String(index + 1),
          text,
          options,
          multiple,
        }),
      )
      return textOf(list, await questions.ask({ agent, callId, questions: list, signal }))
    },
  })
}

function textOf(questions: UserQuestion[], answers: QuestionAnswers): string {
  if (!answers) return 'The user has skipped the questions. Go on as seems best, and say what you have assumed.'
  return questions.map(({ id, text }) => `${text}\n→ ${answers[id]?.join('; ') || '(no answer)'}`).join('\n\n')
}
