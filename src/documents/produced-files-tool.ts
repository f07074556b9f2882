/*
 * Gives agents a tool that takes a list of paths, checks that each names an existing file, and
 * answers with the same list. Applying it adds a prompt that says when to call the tool, then
 * registers the tool itself. One helper builds the card for both the call and its result, with the
 * paths as its locations. The files are only looked up; nothing here copies or changes them.
 */
import type {} from '@kestrove-ai/kvr-agent'
import type {} from '@kestrove-ai/kvr-fs'
import type { ToolCard } from '@kestrove-ai/kvr-session'
import { defineTool } from '@kestrove-ai/kvr-tools'
import type {} from '@kestrove-ai/kvr-workspace'
import type { Context } from '@kestrove-ai/ravlin'

export const name = 'desktop-produced-files-tool'
export const inject = ['tools', 'fs', 'systemPrompt', 'workingDirectory']

const PROMPT =
  'After a shell command successfully creates Office documents, PDFs, archives, or other binary deliverables, call produced_files with every generated file path before the final response. Do not call it for files already created through write or edit.'

/** Lets agents hand over files that no tool of the host has written, such as those of a command. */
export function apply(ctx: Context): void {
  const prompt = { name: 'desktop:produced-files-tool', order: 8990, text: PROMPT }
  ctx.effect(() => ctx.systemPrompt.section(prompt), 'kvr-plugin-desktop: prompt of produced_files')
  ctx.effect(
    () => ctx.tools.register(producedFilesTool(ctx), { first: true }),
    'kvr-plugin-desktop: tool produced_files',
  )
}

function producedFilesTool(ctx: Context) {
  // Parameters and output share this shape, as the tool answers with the paths it was given.
  const paths = { type: 'array', required: true, items: { type: 'string', required: true } } as const
  return defineTool({
    name: 'produced_files',
    description:
      'Register existing files created indirectly by a generator so they appear as clickable conversation outputs. Call this after a successful shell command creates Office documents, PDFs, archives, or other binary files.',
    parameters: {
      paths: { ...paths, description: 'Generated file paths, resolved against the current session workspace.' },
    },
    output: {
      schema: { type: 'object', properties: { paths } },
      render: (output: { paths: string[] }) => [
        { type: 'text', text: `Registered generated files:\n${output.paths.join('\n')}` },
      ],
    },
    presentCall: presentProducedFiles,
    // A failed call gets no card here, since its files may not exist.
    presentResult: (input, { failed }) => (failed ? undefined : presentProducedFiles(input)),
    execute: async (input, { agent, signal }) => {
      // Without an agent, cwd stays undefined and goes to resolve like that.
      const cwd = agent && (await ctx.workingDirectory.ensure(agent, signal))
      for (const file of input.paths) {
        // The first path that fails ends the call with an error that names it, so a list is
        // accepted as a whole or not at all.
        const found = await ctx.fs.stat(await ctx.fs.resolve(file, { cwd, signal }), signal)
        if (!found) throw new Error(`Generated file does not exist: ${file}`)
        if (found.type !== 'file') throw new Error(`Generated path is not a file: ${file}`)
      }
      // These are the paths as the agent wrote them, not the resolved ones.
      return { paths: input.paths }
    },
  })
}

function presentProducedFiles({ paths }: { paths: string[] }): ToolCard {
  return { title: 'Register generated files', kind: 'edit', locations: paths.map((path) => ({ path })) }
}
