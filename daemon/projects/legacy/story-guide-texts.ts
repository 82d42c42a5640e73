/** The guides of an interactive story as its template has them now. */
export const STORY_GUIDES = {
  'AGENTS.md': `# Interactive Story

This project is an interactive story played as a web page: Scenes joined by the player's choices. When the interactive-story skill is available, read it first.

- \`index.html\` is the page and \`story/\` the runtime that plays the story.
- \`graph.json\` is the flow: Scenes, exits and connections. Keep to its exact shape in \`schemas/graph.schema.json\`.
- Each Scene has its own files under \`nodes/<id>/\`, with a module that mounts into the context that the runtime gives it.
- Leave a Scene only through the exits it declares. The connections decide where each exit goes.
- Keep game state in the declared variables and give each a starting value.
- Describe a conditional exit with one short sentence that says when it is open.
- A Scene uses only the assets listed for it.
- Build every screen with the project's shared style in \`shared/style/\`.
- Set a background for every Scene, let music go on across Scenes that share it, and keep a reading position in long sequences.
- Put interface that several Scenes use into shared components; they navigate through exits too.
- The browser loads Scene code as modules. There is no bundler, so write imports as real paths.
- The runtime is this project's own code. Change it when the story needs that.
- Keep ids and paths stable, and connect every exit before publishing.

Speak with the author in terms of Scenes, exits and variables, not of keys and code.
`,
  'README.md': `# Interactive Story

One graph and ordinary browser files: no build step.

## Files

- \`index.html\`: the page.
- \`story/\`: the runtime that plays the story.
- \`graph.json\`: Scenes, exits, connections, variables and assets.
- \`nodes/<id>/\`: the files of one Scene.
- \`shared/\`: modules and components that Scenes share.
- \`shared/style/\`: colours, type and controls of every screen.
- \`schemas/\`: the shapes of the story's data.
- \`.brivalto/\`: the application's own data; never published.

## Node API

A background video takes the attributes \`data-trim-start\` and \`data-trim-end\`, in seconds.

A Scene's module exports a function that mounts the Scene. The runtime calls it with a context:

- \`root\`: the element to draw in.
- \`asset(id)\`: the address of one of the Scene's assets.
- \`state\`: the story's variables.
- \`navigate(exit)\`: leaves the Scene through an exit.
- \`saves\`: the save slots, to save, load and remove.
- \`position\`: where the reader is in a long sequence.
- \`audio\`: music and sounds.
- \`preferences\`: what the player chose, such as volume and text speed.
- \`seen\`: what the player has already read.
- \`signal\`: aborted when the Scene ends.

Shared components take the same context. A mount function may return a cleanup function. Modules load once and are shared by Scenes. Publish the project as a static web game.
`,
}
