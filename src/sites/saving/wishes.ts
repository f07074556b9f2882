/*
 * Describes the requests of the visual editor as one union, told apart by `action`. Zod picks the
 * shape that belongs to the action and checks its fields against the patterns that the shapes
 * share. The objects are strict: a field that the action does not name makes the request fail
 * instead of being dropped.
 */
import { isSiteRepairContext, type SiteRepairContext } from 'kvr-plugin-velquarin-provider/contracts'
import { z } from 'zod'
import { absoluteFolder } from '../projects/wishes.ts'

const root = absoluteFolder
/**
 * One to 128 letters, digits, underscores or hyphens, so neither a slash nor a dot nor a space
 * gets through.
 */
const sessionId = z.string().regex(/^[\w-]{1,128}$/)
/** The page's own name for one request, which it may send again. */
const requestId = z.string().regex(/^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/)
/** Of a task, or of an offer. */
const id = z.string().regex(/^[\da-f-]{36}$/)
/**
 * Exactly 64 hexadecimal digits in lower case; the same digest in capitals is refused.
 */
const digest = z.string().regex(/^[\da-f]{64}$/)
/**
 * The imported check alone decides here, and Zod passes on the value as it came.
 */
const context = z.custom<SiteRepairContext>(isSiteRepairContext)
const target = z.enum(['CN', 'US'])

/** Everything that the visual editor may ask of the repository of its site. */
export const VisualEditorWish = z.discriminatedUnion('action', [
  z.strictObject({ action: z.literal('status'), root, refresh: z.boolean().optional() }),
  z.strictObject({ action: z.enum(['pull', 'pull-progress', 'save-status', 'integration-status']), root }),
  z.strictObject({ action: z.literal('save'), root, sessionId }),
  z.strictObject({ action: z.enum(['save-cancel', 'integration-cancel']), root, taskId: id }),
  z.strictObject({
    action: z.literal('publish'),
    root,
    target,
    source: z.literal('cloud').optional(),
    confirmation: digest.optional(),
  }),
  z.strictObject({
    action: z.literal('publish-status'),
    root,
    target: target.optional(),
    retry: z.boolean().optional(),
  }),
  z.strictObject({ action: z.literal('integration-prepare'), root, token: id.optional() }),
  z.strictObject({ action: z.literal('integration-decline'), root, token: id }),
  z.strictObject({ action: z.literal('integrate'), root, sessionId, fingerprint: digest, token: id.optional() }),
  z.strictObject({ action: z.literal('repair'), root, sessionId, context, requestId }),
  z.strictObject({
    action: z.literal('resolve'),
    root,
    sessionId,
    context: context.optional(),
    requestId: requestId.optional(),
  }),
  z.strictObject({
    action: z.literal('diagnose-output-limit'),
    root,
    sessionId,
    context: context.optional(),
    requestId: requestId.optional(),
    operation: z.enum(['status', 'pull', 'save', 'publish', 'start']),
  }),
])

/**
 * Derived from the schema under the same name, so a new action there reaches the type without a
 * second edit.
 */
export type VisualEditorWish = z.infer<typeof VisualEditorWish>
