/** One version of what a bot is made of. What it holds in words is for the user and for the language model. */
export interface BotTemplate {
  id: string
  version: number
  name: string
  description: string
  instructions: string
  memories: string[]
  skills: TemplateSkill[]
  routines: TemplateRoutine[]
  integrations: { key?: string; name: string; description: string }[]
  requiredPackages?: TemplatePackage[]
  /** The name of a link that the user may give; all routines get it. */
  tableUrlLabel?: string

  /** The account that has asked for the bot. This and all below only bots of the market have. */
  marketOwner?: string
  jobTitle?: string
  intro?: string
  avatar?: { shape: string }
  color?: string
  teamPermissions?: { createBot: boolean; createGroup: boolean }
  /** Routines whose times nobody could read. */
  routineNotes?: { name: string; schedule: string; action: string }[]
}

/** A skill to be installed, one with its steps, or only the idea of one. */
interface TemplateSkill {
  name: string
  description: string
  capabilityId?: string
  /** By which the bot loads it. */
  skillName?: string
  content?: string
}

export type OfficialSkill = TemplateSkill & { capabilityId: string; skillName: string }

/** Becomes a task of the bot. */
export interface TemplateRoutine {
  /** Stays the same within the template. */
  key?: string
  name: string
  description: string
  /** What the bot is told at every run. */
  content?: string
  /** 1 is Monday. Counts only without the two below. */
  weekday: number
  /** "HH:mm". */
  time: string
  workdays?: boolean
  daily?: boolean
}

export interface TemplatePackage {
  packageId: string
  capabilityId?: string
  name: string
  description: string
  skillNames?: string[]
  /** A button, and what the user says with it to set up the package. */
  setupAction?: { label: string; prompt: string }
  /** None of the official packages. */
  unresolved?: boolean
}
