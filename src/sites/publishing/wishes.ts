import { z } from 'zod'
import { isSafeSiteDirectoryName } from '../folder-names.ts'
import { absoluteFolder } from '../projects/wishes.ts'

const siteId = z.string().regex(/^[A-Za-z\d][\w-]{0,63}$/)
/** The page's own name for one attempt. */
const accessVersion = z.string().regex(/^[\da-f-]{36}$/)
const username = z.string().trim().min(1)

/** Everything that the page may ask of the sites in the cloud. */
export const SiteGitWish = z.discriminatedUnion('action', [
  z.strictObject({ action: z.literal('list') }),
  z.strictObject({ action: z.enum(['choose-parent-directory', 'access-status', 'verify-access']), siteId }),
  z.strictObject({ action: z.enum(['reset-access', 'download-status']), siteId, accessVersion }),
  z.strictObject({ action: z.enum(['join', 'check-membership']), siteId, username, accessVersion }),
  z.strictObject({ action: z.literal('link'), siteId, root: absoluteFolder }),
  z.strictObject({
    action: z.literal('maintain'),
    siteId,
    parentDir: absoluteFolder.optional(),
    retryAuthentication: z.literal(true).optional(),
    accessVersion: accessVersion.optional(),
  }),
  z.strictObject({
    action: z.literal('build'),
    siteId,
    target: z.enum(['CN', 'US']),
    siteSlug: z.string().refine(isSafeSiteDirectoryName).optional(),
    source: z.literal('cloud').optional(),
    confirmation: z
      .string()
      .regex(/^[\da-f]{64}$/)
      .optional(),
  }),
])

export type SiteGitWish = z.infer<typeof SiteGitWish>
export type SiteGitWishOf<Action extends SiteGitWish['action']> = Extract<SiteGitWish, { action: Action }>
