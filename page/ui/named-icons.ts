import {
  call,
  cardOutline,
  checkbox,
  cubeOutline,
  documentOutline,
  documentTextOutline,
  filmOutline,
  headsetOutline,
  imageOutline,
  linkOutline,
  locationOutline,
  micOutline,
  personOutline,
  squareOutline,
  videocam,
  videocamOutline,
  warningOutline,
} from 'ionicons/icons';

/** Icons by name, for what is stored: `<span class="vm-icon" data-icon="…">`. Rows hold the names, so each of them stays. */
export const NAMED_ICONS = {
  call,
  checkbox,
  videocam,
  'card-outline': cardOutline,
  'cube-outline': cubeOutline,
  'document-outline': documentOutline,
  'document-text-outline': documentTextOutline,
  'film-outline': filmOutline,
  'headset-outline': headsetOutline,
  'image-outline': imageOutline,
  'link-outline': linkOutline,
  'location-outline': locationOutline,
  'mic-outline': micOutline,
  'person-outline': personOutline,
  'square-outline': squareOutline,
  'videocam-outline': videocamOutline,
  'warning-outline': warningOutline,
};

export type IconName = keyof typeof NAMED_ICONS;
