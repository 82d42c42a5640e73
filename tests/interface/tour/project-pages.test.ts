/*
 * Tours three addresses of a project. The `prepare` steps play a turn or write a design document
 * beforehand, and the `skip` patterns narrow what is pressed.
 */
import { writeDocumentCanvas } from '../../support/canvas/canvas-files.ts'
import { playOneTurn, pressEveryControl, type Window } from './press-every-control.ts'

// The `^(?!…)` part of a `skip` pattern lists what may be pressed: an id that matches none of its
// alternatives is left alone.
pressEveryControl([
  { name: 'a project’s window', address: '#/projects/:project', prepare: playOneTurn, reaches: 'Show Game' },
  {
    name: 'a canvas',
    address: '#/projects/:project/design',
    reaches: 'New board',
    skip: /^dialog Commands|^(?!dialog|popover|button "(Board|Add node|Select|Pan|Zoom|Rename|Expand|Reset size))|"[^"]*(remove|delete)/i,
  },
  {
    name: 'the design panel',
    address: '#/projects/:project',
    prepare: writeDesignDocument,
    reaches: 'Document options',
    skip: /^(?!radio|.*"(Add a panel|Design|Switch doc|Document opt|New doc|Plan|Goal|Reference|Make main|Download Mark))/,
  },
])

async function writeDesignDocument({ workspacePath }: Window) {
  await writeDocumentCanvas(workspacePath, '# Leap\n\n## Goal\n\nReach the top.\n')
}
