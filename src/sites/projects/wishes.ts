/*
 * Describes the requests that the page may send about local sites. The action field picks one
 * strict object schema, so an unknown action, an extra field or a malformed value fails the parse
 * as a whole. Small schemas for ids, tokens and folders are shared between the actions, and the
 * exported type is inferred from the schema, so the two can't drift apart.
 */
import {
  isSiteProjectSettings,
  type SiteProjectSettings,
  validSiteProjectApiKey,
} from 'kvr-plugin-velquarin-provider/contracts'
import { z } from 'zod'
import { isSafeSiteDirectoryName } from '../folder-names.ts'

/**
 * Counted as string length, not bytes: 12288 UTF-16 units, which for Chinese text can be about
 * three times as many bytes in UTF-8.
 */
const MAX_DIAGNOSE_PROMPT_CHARS = 12 * 1024
const SESSION_ID_PATTERN = /^[\w-]{1,128}$/
const REMOTE_URL_PATTERN = /^https:\/\/\S{1,2044}$/
/**
 * The first lookahead bars a leading hyphen, which Git could take for an option, and the second
 * bars two dots in a row, which Git reads as a range. So "release/1.2" passes, while "-f" and
 * "a..b" don't.
 */
export const BRANCH_PATTERN = /^(?!-)(?!.*\.\.)[^\s~^:?*[\]\\]{1,200}$/
export const GIT_PROVIDERS = ['gitcode', 'codeup', 'gitea'] as const
const CONTROL_CHARACTERS = /[\x00-\x1f\x7f]/

const siteId = z.string().regex(/^[\da-f]{20}$/)
/** Of an offer or a permit. */
const token = z.string().regex(/^[\w-]{43}$/)
/** The page's own name for one attempt. */
const attemptId = z.string().regex(/^[\w-]{16,64}$/)
/**
 * Bounds only the length and the characters. A relative path passes here; absoluteFolder adds the
 * test for a root.
 */
const folder = (maxLength: number) =>
  z
    .string()
    .min(1)
    .max(maxLength)
    .refine((text) => !CONTROL_CHARACTERS.test(text))
/** Of any system: the page may name either kind. */
export const absoluteFolder = folder(1024).regex(/^(?:\/|[A-Za-z]:[\\/]|\\\\)/)

const entry = { id: siteId, preflightToken: token.optional() }
const attempt = { token, attemptId }
const update = { root: folder(4096), ...attempt }

/** Everything that the page may ask of the sites on this machine. */
export const LocalSitesWish = z.discriminatedUnion('action', [
  z.strictObject({ action: z.enum(['start', 'restart', 'open']), ...entry }),
  z.strictObject({ action: z.enum(['stop', 'remove', 'recover-packages']), id: siteId }),
  z.strictObject({ action: z.enum(['add', 'choose-project-directory']) }),
  z.strictObject({
    action: z.literal('create-project'),
    ...attempt,
    name: z.string().min(1).max(80),
    settings: z.custom<SiteProjectSettings>(
      (value) => isSiteProjectSettings(value) && validSiteProjectApiKey(value.API_KEY),
    ),
    ownerKey: z.string().min(1).max(4096),
  }),
  z.strictObject({ action: z.enum(['project-progress', 'cancel-project']), ...attempt }),
  z.strictObject({ action: z.literal('install-dependencies'), token }),
  z.strictObject({
    action: z.literal('clone'),
    siteSlug: z.string().refine(isSafeSiteDirectoryName),
    name: z.string().max(100).regex(/\S/),
    remoteUrl: z.string().regex(REMOTE_URL_PATTERN),
    branch: z.string().regex(BRANCH_PATTERN),
    provider: z.enum(GIT_PROVIDERS),
    parentDir: absoluteFolder.optional(),
  }),
  z.strictObject({
    action: z.literal('update-editor'),
    ...update,
    confirmedDeclaration: z
      .string()
      .max(128)
      .regex(/^\d+\.\d+\.\d+(?:\+[A-Za-z\d.-]+)?$/)
      .optional(),
  }),
  z.strictObject({ action: z.enum(['editor-update-progress', 'cancel-editor-update']), ...update }),
  z.strictObject({ action: z.literal('check-editor-update'), root: folder(4096) }),
  z.strictObject({
    action: z.literal('diagnose'),
    sessionId: z.string().regex(SESSION_ID_PATTERN),
    prompt: z.string().max(MAX_DIAGNOSE_PROMPT_CHARS).regex(/\S/),
  }),
])

export type LocalSitesWish = z.infer<typeof LocalSitesWish>
