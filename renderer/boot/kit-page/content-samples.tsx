import { GlobeIcon } from '../../ui/icons/icon-set.tsx'
import { Button } from '../../ui/kit/button.tsx'
import { CodeBlock } from '../../ui/kit/code-block.tsx'
import { Collapsible, Disclosure } from '../../ui/kit/folding.tsx'
import {
  Avatar,
  Badge,
  CATEGORY_ICONS,
  CategoryMark,
  Chip,
  Kbd,
  Stat,
  type Category,
} from '../../ui/kit/marks.tsx'
import { MediaTile } from '../../ui/kit/media-tile.tsx'
import { Alert, EmptyState } from '../../ui/kit/messages.tsx'
import { ProgressBar, Skeleton, Spinner } from '../../ui/kit/waiting.tsx'
import { Section } from './section.tsx'

export function ContentSamples() {
  return (
    <>
      <Section title="Marks">
        <div className="kit-row">
          <Badge>Draft</Badge>
          <Badge tone="outline">Default</Badge>
          <Badge tone="ink">New</Badge>
          <Badge tone="success">Live</Badge>
          <Badge tone="danger">Failed</Badge>
          <Badge category="image">Image</Badge>
          <Kbd>Ctrl</Kbd>
          <Kbd>K</Kbd>
        </div>
        <div className="kit-row">
          <Chip category="image" onRemove={() => {}}>
            lantern.png
          </Chip>
          <Chip outline>Night three</Chip>
          <Avatar name="Guest" />
          <Avatar name="ab" size={20} />
        </div>
        <div className="kit-row">
          {(Object.keys(CATEGORY_ICONS) as Category[]).map((category) => (
            <CategoryMark key={category} category={category} size={16} />
          ))}
        </div>
      </Section>
      <Section title="Waiting">
        <ProgressBar label="Export" value={0.426} />
        <ProgressBar label="Download" value={0.7} tone="accent" />
        <div className="kit-row">
          <Spinner />
          <Skeleton width="45%" />
          <Skeleton width="25%" />
        </div>
      </Section>
      <Section title="Messages">
        <Alert title="Plugins add project kinds">Install one and it shows up here.</Alert>
        <Alert tone="success" action={<Button size="sm">Open</Button>}>
          The game is online.
        </Alert>
        <Alert tone="warning">The key expires tomorrow.</Alert>
        <Alert tone="danger" title="The build failed">
          src/light/beam.ts does not compile.
        </Alert>
        <EmptyState
          icon={<GlobeIcon size={28} />}
          title="No games yet"
          description="Describe one, and the agent builds it."
          action={<Button variant="primary">New game</Button>}
        />
        <EmptyState tone="error" title="The preview stopped" details="Error: listen EADDRINUSE 5173" />
      </Section>
      <Section title="Folding and code">
        <Collapsible title="Changed files" meta="3">
          src/light/beam.ts
        </Collapsible>
        <Disclosure summary="Error details" defaultOpen>
          The port is in use.
        </Disclosure>
        <Disclosure summary="Advanced" variant="section">
          Nothing here.
        </Disclosure>
        <CodeBlock title="beam.ts" code={'const sweep = 8\nlabel("harbour")'} />
        <CodeBlock code="npm install" />
      </Section>
      <Section title="Media and figures">
        <div className="kit-tiles">
          <MediaTile
            name="orchard with a very long name"
            category="image"
            meta="1.2 MB"
            selected
            onClick={() => {}}
          />
          <MediaTile name="glow-cave" category="video" meta="0:42" badge="0:42" onClick={() => {}} />
          <MediaTile name="lantern" category="model" meta="GLB" />
        </div>
        <div className="kit-pair">
          <Stat label="Tokens" value="1.2 M" note="This week" />
          <Stat label="Runs" value={48} />
        </div>
      </Section>
    </>
  )
}
