import { setTimeout } from 'node:timers/promises'
import type { Agent } from '@kestrove-ai/kvr-agent'
import { createUserMessage } from '@kestrove-ai/kvr-llm'
import type { Tool } from '@kestrove-ai/kvr-tools'
import { defineTool, textOutput } from '@kestrove-ai/kvr-tools'
import type { Context } from '@kestrove-ai/ravlin'
import { requireSessionModel } from '../conversations/model-admission.ts'
import type { DesktopAutomationService } from './automations.ts'
import { permissionToDelete, permissionToPlan } from './planning-permission.ts'
import type { AutomationDefinition, AutomationDraft, AutomationModel, AutomationTarget } from './schedule.ts'
import { assertInput, now } from './schedule.ts'
import { CONFIRMED, DESCRIPTIONS, DRAFT, EXISTING_TASK } from './tool-texts.ts'

type Automations = Pick<
  DesktopAutomationService,
  'pluginTargets' | 'list' | 'find' | 'executionState' | 'preview' | 'assertNew' | 'create' | 'update' | 'archive'
>

/**
 * With these an agent plans tasks while it talks with the user: it looks at what there is, shows a preview, and writes
 * only what the user has confirmed. The model says that he has, so he is asked once more. What would be refused is
 * refused before that: it could become right meanwhile, and nobody would have been asked. Every answer is a JSON text.
 */
export function automationTools(ctx: Context, automations: Automations): Tool[] {
  const card = (title: string) => () => ({ title, kind: 'other' as const })
  const saved = ({ id }: { id: string }) => automations.list().find((task) => task.id === id)
  const tools: Tool[] = [
    defineTool({
      name: 'automation_targets',
      description: DESCRIPTIONS.targets,
      parameters: {},
      output: textOutput,
      presentCall: card('List agents for tasks'),
      execute: async () => JSON.stringify({ targets: await automations.pluginTargets() }),
    }),
    defineTool({
      name: 'automation_models',
      description: DESCRIPTIONS.models,
      parameters: {},
      output: textOutput,
      presentCall: card('List models for tasks'),
      execute: (_input, { agent }) => JSON.stringify(modelsFor(ctx, agent)),
    }),
    defineTool({
      name: 'automation_list',
      description: DESCRIPTIONS.list,
      parameters: {},
      output: textOutput,
      presentCall: card('List tasks'),
      execute: (_input, { agent }) => {
        const { status: execution } = automations.executionState()
        return JSON.stringify({ definitions: automations.list(), execution, here: hereFor(agent) })
      },
    }),
    defineTool({
      name: 'automation_preview',
      description: DESCRIPTIONS.preview,
      parameters: { draft: DRAFT },
      output: textOutput,
      presentCall: card('Preview task'),
      execute: ({ draft }) => JSON.stringify(automations.preview(draft)),
    }),
    defineTool({
      name: 'automation_create',
      description: DESCRIPTIONS.create,
      parameters: {
        draft: DRAFT,
        confirmed: CONFIRMED,
        allowDuplicate: {
          type: 'boolean',
          description:
            'Allow a separate task with identical instruction, target and schedule only after the user explicitly chooses to create another.',
        },
      },
      output: textOutput,
      allows: talksWithUser,
      presentCall: card('Create task'),
      permission({ draft, confirmed, allowDuplicate }) {
        const checked = draftToCreate(draft, confirmed)
        if (!allowDuplicate) automations.assertNew(checked)
        return permissionToPlan(ctx, automations, checked)
      },
      execute: async ({ draft, confirmed, allowDuplicate }) =>
        JSON.stringify(await automations.create(draftToCreate(draft, confirmed), { allowDuplicate })),
    }),
    defineTool({
      name: 'automation_update',
      description: DESCRIPTIONS.update,
      parameters: {
        ...EXISTING_TASK,
        draft: DRAFT,
        confirmed: CONFIRMED,
      },
      output: textOutput,
      allows: talksWithUser,
      presentCall: card('Change task'),
      permission(input) {
        const checked = draftToUpdate(input, saved(input))
        const task = automations.find(input.id, input.expectedRevision)
        return permissionToPlan(ctx, automations, checked, task)
      },
      async execute(input) {
        const checked = draftToUpdate(input, saved(input))
        return JSON.stringify(await automations.update(input.id, checked, input.expectedRevision))
      },
    }),
    defineTool({
      name: 'automation_archive',
      description: DESCRIPTIONS.archive,
      parameters: { ...EXISTING_TASK, confirmed: CONFIRMED },
      output: textOutput,
      allows: talksWithUser,
      presentCall: card('Delete task'),
      permission(input) {
        assertDeletable(input)
        return permissionToDelete(automations.find(input.id, input.expectedRevision))
      },
      async execute(input) {
        assertDeletable(input)
        const { id } = automations.find(input.id, input.expectedRevision)
        await automations.archive(id)
        return JSON.stringify({ ok: true })
      },
    }),
  ]
  // Tasks run only for somebody who is signed in. Where nobody can be, each would be an empty promise.
  const areOfUse = () => ctx.get('velquarinProvider')?.hasAccounts !== false
  return tools.map((tool) => ({ ...tool, allows: (agent) => areOfUse() && tool.allows?.(agent) !== false }))
}

/** Each refusal tells the model what to do first. They come before the user is asked. */
function draftToCreate(draft: unknown, confirmed: boolean): AutomationDraft {
  if (confirmed !== true) {
    throw new Error(
      'Ask the user to confirm creating a new task after showing the preview before calling automation_create.',
    )
  }
  assertInput(draft)
  if (lacksModel(draft.target)) {
    throw new Error(
      'New-chat tasks require an explicit target.model. Use automation_models to read the conversation model or ask the user to choose a model, then preview and confirm again before creating.',
    )
  }
  return draft
}

interface Change {
  expectedRevision: number
  draft: unknown
  confirmed: boolean
}

function draftToUpdate({ expectedRevision, draft, confirmed }: Change, saved?: AutomationDefinition): AutomationDraft {
  if (confirmed !== true) {
    throw new Error(
      'Ask the user to confirm overwriting the selected task after showing the changes and preview before calling automation_update.',
    )
  }
  assertRevision(expectedRevision)
  assertInput(draft)
  // Tasks of the first days may stay without one.
  if (saved && lacksModel(draft.target) && !lacksModel(saved.target)) {
    throw new Error(
      'Keep the saved target.model, or use automation_models to select an explicit model, then preview and confirm again before updating.',
    )
  }
  return draft
}

function assertDeletable({ expectedRevision, confirmed }: Omit<Change, 'draft'>): void {
  if (confirmed !== true) {
    throw new Error('Ask the user to confirm deleting the selected task before calling automation_archive.')
  }
  assertRevision(expectedRevision)
}

/** Nobody confirms anything to a subagent. */
function talksWithUser({ session }: Agent): boolean {
  return session.header.origin !== 'subagent'
}

const LONGEST_OPENING_MS = 1000
const LOOK_MS = 20

/** Says the user's wish for a new task in a conversation, which may be opening still. */
export async function injectCreationPrompt(ctx: Context, sessionId: string, prompt: string): Promise<void> {
  if (!sessionId.trim() || !prompt.trim()) throw new Error('automation creation prompt is invalid')
  for (let waited = 0; waited < LONGEST_OPENING_MS; waited += LOOK_MS) {
    const agent = ctx.agents.get(sessionId)
    if (agent) {
      await requireSessionModel(ctx, agent)
      const source = { kind: 'desktop-automations' }
      agent.followup(createUserMessage({ content: [{ type: 'text', text: prompt }], source }))
      return
    }
    await setTimeout(LOOK_MS)
  }
  throw new Error('creation session is not ready')
}

/** What a draft can need and a model can't know. */
function hereFor(agent: Agent | undefined) {
  const { timeZone: timezone } = new Intl.DateTimeFormat().resolvedOptions()
  const chat = agent && {
    sessionId: agent.id,
    sessionTitle: agent.session.info.title ?? '',
    workspacePath: agent.session.header.cwd ?? '/',
  }
  return { now: now(), timezone, ...chat }
}

function modelsFor(ctx: Context, agent: Agent | undefined) {
  const catalog = ctx.get('velquarinProvider')?.catalogSnapshot()
  const groups = catalog?.status === 'ready' ? catalog.groups : []
  return {
    currentModel: conversationModel(agent) ?? null,
    choices: groups.flatMap(({ provider, name, models }) =>
      models.map((model) => ({ provider, model: model.id, label: `${name} · ${model.name}` })),
    ),
    failures: catalog?.warning ? [{ provider: 'velquarin', message: catalog.warning }] : [],
  }
}

/** What has made the call, whatever is chosen for the next answers. */
function conversationModel(agent: Agent | undefined): AutomationModel | undefined {
  const request = agent?.session.request
  if (!request) return undefined
  const { provider, model, reasoningEffort, isDefaultEffort } = request
  return { provider, model, ...(reasoningEffort && !isDefaultEffort && { reasoningEffort }) }
}

function assertRevision(revision: number): void {
  if (!Number.isInteger(revision) || revision < 1) throw new Error('Use the task revision returned by automation_list.')
}

function lacksModel(target: AutomationTarget): boolean {
  return target.mode === 'new_chat' && !target.model
}
