export const en = {
  new: 'New conversation',
  welcome: 'What would you like to work on?',
  timeline: 'Conversation',
  'timeline.latest': 'Go to the latest message',
  'timeline.asked': 'Your decision is needed',
  copy: 'Copy',
  copied: 'Copied',
  question: 'Your message',
  'question.more': 'Show more',
  'question.less': 'Show less',
  queued: 'Waits for its turn',
  'queued.asked': 'Waits until you have answered above',
  'queued.held': 'Waits until you send it',
  'queued.send': 'Send now',
  'queued.edit': 'Edit',
  'queued.remove': 'Remove',
  'image.label': 'Image',
  'image.openOriginalLabel': 'Open {label}',
  'image.openOriginal': 'Open the image',
  'image.preview': 'Image',
  'image.closePreview': 'Close',
  'image.original': 'The image',
  'image.pending': 'Image',
  'image.loading': 'Loading the image…',
  'image.loadFailed': 'The image could not be loaded. Try again',
  'image.remove': 'Remove {name}',
  'file.label': 'File',
  'file.pending': 'File of this message',
  'file.uploading': 'Uploading…',
  'file.uploadFailed': 'Not uploaded. Try again',
  'file.retry': 'Upload {name} again',
  'file.remove': 'Remove {name}',
  'attachment.add': 'Add files',
  'attachment.pending': 'Files of this message',
  'attachment.scrollLeft': 'Earlier ones',
  'attachment.scrollRight': 'Later ones',
  'attachment.dropTitle': 'Drop files to add them',
  'attachment.dropDesc': 'Images can have up to {size} each, and a message {count} of them',
  'attachment.dropBlocked': 'Nothing can be added while the message is being sent',
  'attachment.tooLarge': '{name} is too large: an image can have at most {max}.',
  'attachment.empty': '{name} is empty.',
  'attachment.tooManyFiles': 'A message can have at most {max} files. Add their folder instead.',
  'attachment.tooMany': 'A message can have at most {max} images, {size} together.',
  'composer.label': 'Message',
  'composer.placeholder': 'Ask for anything',
  'composer.placeholderRunning': 'Write the next message',
  'composer.send': 'Send',
  'composer.queue': 'Send after this answer',
  'composer.stop': 'Stop',
  'composer.stopOthers': 'Stop what still works in the background',
  disconnected: 'The agent cannot be reached. Trying again…',
  'model.missing': 'Add a language model to get answers.',
  'model.settings': 'Model settings',
  'model.choose': 'Choose a model',
  'workspace.choose': 'Choose workspace',
  'reasoning.running': 'Thinking…',
  'reasoning.done': 'Thoughts',
  'subagent.report': 'Report of a subagent',
  'job.report': 'A background job has ended',
  outputs: 'Files of this answer',
  'outputs.all': 'All {count} files',
  'tool.running': 'Running',
  'tool.waiting': 'Waits for you',
  'tool.failed': 'Failed',
  'tool.exit': 'Exit {code}',
  'tool.signal': 'Ended by {signal}',
  'tool.timedOut': 'Took too long',
  'tool.rejected': 'Rejected',
  'tool.background': 'In the background',
  'tool.unanswered': 'Interrupted',
  'tool.noOutput': 'No output',
  'tool.showAll': 'Show the whole output',
  'time.seconds': '{seconds} s',
  'time.minutes': '{minutes} min {seconds} s',
  // Which of the texts that tools bring in several languages goes with these.
  language: 'en',
  'request.approval': 'Permission Required',
  'request.allowOnce': 'Allow once',
  'request.allowAll': 'Allow for this conversation',
  'request.reject': 'Reject',
  'request.unread': 'Read it to the end before you allow it.',
  'request.covers': '“Allow for this conversation” means: {what}',
  'allowed.run': 'this very command, also when files that it uses have changed',
  'allowed.file': 'reading {name}',
  'allowed.read': 'reading everything in {name}',
  'allowed.change': 'reading and changing everything in {name}',
  'allowed.site': 'reading pages of {name}',
  allowances: 'Allowed in this conversation: {count}',
  'allowances.takeBack': 'Take back',
  'request.question': 'Your Answer Is Needed',
  'request.other': 'Something else',
  'request.type': 'Your answer',
  'request.answer': 'Answer',
  'request.skip': 'Skip',
  unsaved: 'The last messages are not on disk yet: {reason}',
  'turn.working': 'Working…',
  'turn.delayed': '{reason} Trying again…',
  'turn.stopped': 'Stopped',
  'turn.cutOff': 'The answer reached the length that the model allows.',
  'turn.shortened':
    'This conversation has become too long for the model. From here on it sees the latest part, and before that only what you said.',
  'turn.unseen':
    'The model did not take these images and was asked without them. Choose another model, or smaller images.',
  'turn.continue': 'Continue',
  'turn.continueMessage': 'Continue',
  'turn.retry': 'Try again',
  // What the host says is for programs.
  'failure.working-directory: directory does not exist: {path}': 'The folder {path} does not exist.',
}

/** Tools tell their titles in English. */
type ToolTitle =
  | 'Run command'
  | 'Read file'
  | 'Read document'
  | 'Register generated files'
  | 'Write file'
  | 'Edit file'
  | 'List files'
  | 'Search files'
  | 'Ask the user'
  | 'Delegate to subagent'
  | 'Follow background job'
  | 'End background job'
  | 'Search the web'
  | 'Read web page'
  | 'Open page'
  | 'Look at page'
  | 'Click on page'
  | 'Fill in field'
  | 'Press key'
  | 'Wait for text'
  | 'Take picture of page'
  | 'Close page'
  | 'List agents for tasks'
  | 'List models for tasks'
  | 'List tasks'
  | 'Preview task'
  | 'Create task'
  | 'Change task'
  | 'Delete task'

/** The host tells in English why a model does not answer. */
export const FAILURES = [
  'No language model is set up yet. Add one in the settings.',
  '{name} cannot be reached at {address} ({code}).',
  '{name} cannot be reached at {address}.',
  '{name} did not answer in time.',
  '{name} broke off its answer.',
  '{name} sent an answer that cannot be read. If this comes again, choose another model.',
  '{name} did not answer like a language model. Check its address.',
  '{name} held its answer back because of its rules for content. Ask in other words, or choose another model.',
  '{name} refused the key{reason} Enter its key again in the settings.',
  '{name} asks for a key{reason} Enter one in the settings.',
  '{name} takes no more requests at the moment{reason}',
  '{name} cannot be reached at {address} ({code}). Start it, or correct its address in the settings.',
  'This computer does not trust the certificate of {name} ({code}). Whoever runs the service can tell how to install it.',
  '{name} wants to be paid first{reason} Top up your account there, or choose another model.',
  '{name} takes no message as long as this{reason} Shorten it, or put it into a file that the agent reads.',
  '{name} has moved to {address}. Correct its address in the settings.',
  '{name} does not answer at {address} but at {right}. Correct its address.',
  '{name} does not offer the model {model}, but {offered}.',
  '{name} could not find the model {model}{reason}',
  'There is no language model at {address}. Check the address.',
  '{name} stopped its answer{reason}',
  '{name} answered with the status {status}{reason} If this comes again, choose another model.',
  '{name} answered with the status {status}{reason}',
  'The key for {name} has characters that no key can have. Please enter it again.',
  'The model gave an empty answer.',
  'working-directory: directory does not exist: {path}',
] as const

/** The host tells in English what needs the user's permission; the command or path follows. */
export const REASONS = [
  'Run:',
  "Run in {folder}, with access to the application's own keys or settings:",
  'Run in {folder}:',
  "Read outside the conversation's folder:",
  "Change a file outside the conversation's folder:",
  'Read hidden files of the home folder:',
  'Change a hidden file of the home folder:',
  'Change a file from which other programs take commands:',
  'Read the web page',
  'Plan the task “{title}”, which then runs without asking:',
  'Save the task “{title}”, which does not run for now:',
  'Change the task “{saved}” to “{title}”, which then runs without asking:',
  'Delete the task:',
] as const

/** The host tells in English why it does not take a message, or what it is to carry. */
export const REFUSALS = [
  'Only PNG, JPEG, WebP and GIF images can be attached.',
  'An image of {width} × {height} pixels is too large.',
  'An image is no longer there. Please attach it again.',
  'These are too many images for one message.',
  'The disk is full.',
  'Your share of the disk is full.',
  'Its file cannot be written ({code}).',
  'Its name is too long.',
  'The folder of this conversation cannot be written.',
  'The agent cannot be reached.',
] as const

export type Texts = Record<
  | Exclude<keyof typeof en, 'language'>
  | `tool.title.${ToolTitle}`
  | `failure.${(typeof FAILURES)[number]}`
  | `reason.${(typeof REASONS)[number]}`
  | `refusal.${(typeof REFUSALS)[number]}`,
  string
>
