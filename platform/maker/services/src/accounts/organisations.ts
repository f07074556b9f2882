/*
 * Keeps organisations, their members and the open applications together in one store table.
 * Applications come in through `applyToJoin` or `applyForCompany` and wait in a list until
 * `approve` turns one into a membership or, by way of `found`, into a new organisation. Changes
 * are made on the table object itself and then handed over with `save`, so a new method that
 * changes something has to end with that call too.
 */
import { randomBytes } from 'node:crypto'
import { Refusal } from '../server.ts'
import type { Store } from '../store.ts'

const TABLE = 'organisations'
const ROLE_NAMES = { admin: '管理员', member: '成员' }
const MAX_OWN = 6

type Role = keyof typeof ROLE_NAMES

export interface Organisation {
  id: string
  name: string
  website: string
  /** Whoever knows it may ask to be let in. */
  inviteCode: string
  /** By account id. */
  members: Record<string, Role>
}

/** An organisation as one of its members sees it. */
export interface Membership {
  id: string
  name: string
  roleName: string
}

/** What somebody without an organisation has asked for. */
export type Application = { id: string; accountId: string } & (
  | { kind: 'join'; organisationId: string; remark: string }
  | { kind: 'company'; name: string; website: string }
)

interface Tables {
  organisations: Record<string, Organisation>
  applications: Application[]
}

export class Organisations {
  /** Whether new companies wait for a decision, as those who join one always do. */
  reviewsCompanies = false
  readonly #store: Store
  readonly #tables: Tables

  constructor(store: Store) {
    this.#store = store
    this.#tables = store.table(TABLE, () => ({ organisations: {}, applications: [] }))
  }

  get(id: string): Organisation | undefined {
    return this.#tables.organisations[id]
  }

  /** Those that an account belongs to, oldest first. */
  of(accountId: string): Membership[] {
    // Ids are 16 hex digits, too long to count as array indexes, so the object lists them in the
    // order in which they were added.
    return Object.values(this.#tables.organisations).flatMap(({ id, name, members }) => {
      const role = members[accountId]
      return role ? { id, name, roleName: ROLE_NAMES[role] } : []
    })
  }

  found(name: string, website: string, founderId: string): Organisation {
    const title = this.#freeName(name)
    // Counts memberships of either role: whoever is in six organisations already, founded or
    // joined, cannot found a seventh.
    if (this.of(founderId).length >= MAX_OWN) throw new Refusal(409, `最多只能加入 ${MAX_OWN} 个组织。`)
    const id = newId()
    // Eight hex digits in capitals. `applyToJoin` relies on the capitals when it compares.
    const inviteCode = randomBytes(4).toString('hex').toUpperCase()
    const members: Organisation['members'] = { [founderId]: 'admin' }
    const organisation = { id, name: title, website: website.trim(), inviteCode, members }
    this.#tables.organisations[id] = organisation
    this.#store.save(TABLE)
    return organisation
  }

  applicationOf(accountId: string): Application | undefined {
    return this.#tables.applications.find((application) => application.accountId === accountId)
  }

  applyToJoin(accountId: string, inviteCode: string, remark: string): Application {
    // What is typed as " ab12cd34 " finds the organisation with "AB12CD34".
    const code = inviteCode.trim().toUpperCase()
    const organisation = Object.values(this.#tables.organisations).find((other) => other.inviteCode === code)
    if (!organisation) throw new Refusal(404, '邀请码无效，请向企业管理员确认。')
    if (organisation.members[accountId]) throw new Refusal(409, '您已加入该企业。')
    return this.#apply({ id: newId(), accountId, kind: 'join', organisationId: organisation.id, remark })
  }

  applyForCompany(accountId: string, name: string, website: string): Application {
    // The name is checked now so that the applicant hears at once, but it is not reserved: `found`
    // checks it again on approval.
    return this.#apply({ id: newId(), accountId, kind: 'company', name: this.#freeName(name), website })
  }

  /** Gives the applicant what was asked for. */
  approve(applicationId: string): void {
    const { applications, organisations } = this.#tables
    const application = applications.find(({ id }) => id === applicationId)
    if (!application) throw new Refusal(404, '申请不存在或已处理。')
    // When `found` refuses, because the name was taken meanwhile or the applicant has reached the
    // limit, the error leaves before the splice and the application stays in the list.
    if (application.kind === 'company') this.found(application.name, application.website, application.accountId)
    else organisations[application.organisationId]!.members[application.accountId] = 'member'
    applications.splice(applications.indexOf(application), 1)
    this.#store.save(TABLE)
  }

  /** Takes the place of what the account has asked for before. */
  #apply(application: Application): Application {
    // Dropping the account's earlier entry keeps at most one application per account, which is why
    // `applicationOf` can stop at the first match.
    const others = this.#tables.applications.filter(({ accountId }) => accountId !== application.accountId)
    this.#tables.applications = [...others, application]
    this.#store.save(TABLE)
    return application
  }

  #freeName(name: string): string {
    const title = name.trim()
    if (!title) throw new Refusal(400, '请输入公司名称。')
    // Compares the trimmed name exactly, so names that differ in case count as different.
    const isTaken = Object.values(this.#tables.organisations).some((other) => other.name === title)
    if (isTaken) throw new Refusal(409, '该公司名称已被使用。')
    return title
  }
}

function newId(): string {
  return randomBytes(8).toString('hex')
}
