import { useState } from 'react'
import { CloseIcon, GlobeIcon, InfoIcon, SearchIcon } from '../../ui/icons/icon-set.tsx'
import { Button, IconButton } from '../../ui/kit/button.tsx'
import { Checkbox, FilterChips, RadioGroup, SegmentedControl, Slider, Switch } from '../../ui/kit/choices.tsx'
import { Field, SearchInput, TextArea, TextInput } from '../../ui/kit/fields.tsx'
import { Select } from '../../ui/kit/select.tsx'
import { Tabs } from '../../ui/kit/tabs.tsx'
import { Section } from './section.tsx'

export function ControlSamples() {
  return (
    <>
      <ButtonSamples />
      <FieldSamples />
      <ChoiceSamples />
      <TabSamples />
    </>
  )
}

function ButtonSamples() {
  return (
    <Section title="Buttons">
      <div className="kit-row">
        <Button variant="primary" icon={<GlobeIcon />}>
          Publish
        </Button>
        <Button>Duplicate</Button>
        <Button variant="ghost">Cancel</Button>
        <Button variant="danger">Delete</Button>
      </div>
      <div className="kit-row">
        <Button size="sm" variant="primary">
          Save
        </Button>
        <Button size="sm">Change</Button>
        <Button size="sm" variant="ghost" icon={<GlobeIcon size="sm" />}>
          Retry
        </Button>
        <Button size="sm" disabled>
          Waiting
        </Button>
      </div>
      <div className="kit-row">
        <IconButton label="Find">
          <SearchIcon />
        </IconButton>
        <IconButton label="Pick" active>
          <InfoIcon />
        </IconButton>
        <IconButton size="sm" label="More">
          <GlobeIcon />
        </IconButton>
        <IconButton size="sm" label="Close" disabled>
          <CloseIcon />
        </IconButton>
      </div>
    </Section>
  )
}

const DEVICES = [
  { value: 'fit', label: 'Fit to panel', icon: <GlobeIcon /> },
  { value: 'tablet', label: 'Tablet', description: '1024 × 768', icon: <GlobeIcon /> },
  { value: 'phone', label: 'Phone', description: '390 × 844', icon: <GlobeIcon />, disabled: true },
]

function FieldSamples() {
  const [search, setSearch] = useState('lantern')
  const [device, setDevice] = useState('fit')
  return (
    <Section title="Fields">
      <Field label="Name" hint="Shown on the game’s page.">
        {(control) => <TextInput {...control} defaultValue="Tidekeeper" />}
      </Field>
      <Field label="Server port" error="Use a port from 1024 to 65535.">
        {(control) => <TextInput {...control} defaultValue="80" suffix="TCP" />}
      </Field>
      <div className="kit-pair">
        <SearchInput value={search} onChange={setSearch} />
        <Select label="Device" value={device} options={DEVICES} onChange={setDevice} />
        <SearchInput size="sm" value="" onChange={setSearch} />
        <Select size="sm" label="Empty" value={undefined} options={[]} onChange={setDevice} />
      </div>
      <Field label="Volume" inline>
        {(control) => <TextInput {...control} size="sm" defaultValue="80" disabled />}
      </Field>
      <TextArea aria-label="Instructions" placeholder="What should the agent always keep in mind?" />
    </Section>
  )
}

function ChoiceSamples() {
  const [on, setOn] = useState(true)
  const [server, setServer] = useState('static')
  const [fog, setFog] = useState(62)
  const [view, setView] = useState('write')
  const [kinds, setKinds] = useState(['image'])
  return (
    <Section title="Choices">
      <div className="kit-pair">
        <div className="ui-radio-group">
          <Checkbox checked={on} onChange={setOn} label="Save with the project" />
          <Checkbox checked={false} indeterminate onChange={setOn} label="All scenes" />
          <Checkbox checked={false} onChange={setOn} label="Notify me" description="When a run ends" />
          <Checkbox checked disabled onChange={setOn} label="Always on" />
        </div>
        <RadioGroup
          label="Server"
          value={server}
          onChange={setServer}
          options={[
            { value: 'static', label: 'Static files' },
            { value: 'command', label: 'Own command', description: 'Any program' },
            { value: 'none', label: 'Off', disabled: true },
          ]}
        />
      </div>
      <div className="kit-row">
        <Switch label="Sound" checked={on} onChange={setOn} />
        <Switch label="Music" checked={!on} onChange={() => setOn(!on)} />
        <Switch size="sm" label="Sound" checked={on} onChange={setOn} />
        <Switch size="sm" label="Music" checked={false} disabled onChange={setOn} />
      </div>
      <Slider label="Fog" value={fog} onChange={setFog} format={(value) => `${value}%`} />
      <div className="kit-row">
        <SegmentedControl
          label="View"
          value={view}
          onChange={setView}
          options={[
            { value: 'write', label: 'Write' },
            { value: 'read', label: 'Read' },
            { value: 'both', label: 'Both', disabled: true },
          ]}
        />
        <SegmentedControl
          size="sm"
          label="Key"
          value={view}
          onChange={setView}
          options={[
            { value: 'write', label: 'Enter' },
            { value: 'read', label: 'Ctrl Enter' },
          ]}
        />
      </div>
      <FilterChips
        label="Kinds"
        value={kinds}
        onChange={setKinds}
        options={[
          { value: 'image', label: 'Images', count: 48 },
          { value: 'audio', label: 'Audio', count: 0 },
          { value: 'model', label: 'Models' },
        ]}
      />
    </Section>
  )
}

function TabSamples() {
  const [tab, setTab] = useState('project')
  const tabs = [
    { value: 'project', label: 'Project', count: 64 },
    { value: 'library', label: 'Library' },
    { value: 'updates', label: 'Updates', attention: 'New' },
  ]
  return (
    <Section title="Tabs">
      <Tabs label="Assets" value={tab} onChange={setTab} tabs={tabs} />
      <div className="kit-row">
        <Tabs variant="pills" label="Plugins" value={tab} onChange={setTab} tabs={tabs} />
      </div>
    </Section>
  )
}
