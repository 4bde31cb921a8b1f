/*
 * Joins the route lists of the administration's service settings into one list. Each family is a
 * function that takes the cloud and returns its own routes, and `flatMap` calls them in the order
 * of `FAMILIES` and flattens the results.
 */
import type { Route } from '../../core/http.ts';
import type { Cloud } from '../../index.ts';
import { activityRoutes } from './activity.ts';
import { balanceMonitorRoutes } from './balance-monitor.ts';
import { imageServiceRoutes } from './image-service.ts';
import { providerKeyRoutes } from './provider-keys.ts';
import { providerRoutes } from './providers.ts';
import { inferenceRoutes, styleRoutes } from './studio.ts';
import { upscaleServiceRoutes } from './upscale-service.ts';
import { videoModelRoutes } from './video-models.ts';

const FAMILIES = [
  providerRoutes,
  providerKeyRoutes,
  videoModelRoutes,
  upscaleServiceRoutes,
  imageServiceRoutes,
  inferenceRoutes,
  styleRoutes,
  activityRoutes,
  balanceMonitorRoutes,
];

export const adminServiceRoutes = (cloud: Cloud): Route[] => FAMILIES.flatMap(family => family(cloud));
